import { afterAll, beforeAll, expect, test } from 'vitest'
import { createStandInService } from './create-service.ts'

const service = createStandInService({ pace: { deltaMs: 1, work: 0.01 } })
let running: Awaited<ReturnType<typeof service.listen>>
let token = ''

const call = async (method: string, path: string, body?: unknown, headers: Record<string, string> = {}) => {
  const response = await fetch(running.origin + path, {
    method,
    headers: { Authorization: `Bearer ${token}`, ...headers },
    ...(body !== undefined && { body: JSON.stringify(body) }),
  })
  const text = await response.text()
  // eslint-disable-next-line typescript/no-explicit-any
  return { status: response.status, body: (text && JSON.parse(text)) as any }
}
const org = '/api/v1/organizations/org_tern'
const juniper = `${org}/agents/agent_juniper/orlet`

async function follow(until: (kinds: string[]) => boolean) {
  const response = await fetch(`${running.origin}${juniper}/events?conversation_id=main`, {
    headers: { Authorization: `Bearer ${token}` },
  })
  let text = ''
  for await (const piece of response.body!.pipeThrough(new TextDecoderStream())) {
    text += piece
    const kinds = [...text.matchAll(/^event: (\w+)$/gm)].map(([, kind]) => kind!)
    if (until(kinds)) return { text, kinds }
  }
  throw new Error(`The stream ended: ${text}`)
}

beforeAll(async () => {
  running = await service.listen()
  const login = await call('POST', '/api/v1/auth/cli/start', { name: 'Test', client_kind: 'desktop', intent: 'signin' })
  const { login_id, polling_token, verification_url } = login.body
  expect((await call('POST', '/api/v1/auth/cli/exchange', { login_id, polling_token })).body).toEqual({
    status: 'pending',
  })
  expect(await (await fetch(verification_url)).text()).toContain('Ada Holm')
  await fetch(`${running.origin}/auth/cli`, {
    method: 'POST',
    body: new URLSearchParams({ login: login_id, decision: 'approve', account: 'usr_ada org_tern' }),
  })
  const answer = await call('POST', '/api/v1/auth/cli/exchange', { login_id, polling_token })
  expect(answer.body).toMatchObject({ status: 'complete', user: { id: 'usr_ada' }, organization: { id: 'org_tern' } })
  token = answer.body.api_token
})

afterAll(() => running.close())

test('a message streams its reply and is kept once, also when its answer was lost', async () => {
  const stream = follow((kinds) => kinds.filter((kind) => kind === 'run').length >= 2)
  const input = { conversation_id: 'main', text: 'Draw a diagram, please' }
  const headers = { 'Idempotency-Key': 'key-1' }
  service.faults.set({ requests: [{ on: 'POST /inputs', do: 'cut-after', times: 1 }] })
  await expect(call('POST', `${juniper}/inputs`, input, headers)).rejects.toThrow()
  expect((await call('GET', `${juniper}/input_delivery?conversation_id=main`, undefined, headers)).body).toMatchObject({
    conversation_id: 'main',
    delivery_status: 'delivered',
  })
  expect((await call('POST', `${juniper}/inputs`, input, headers)).status).toBe(200)
  expect((await call('POST', `${juniper}/inputs`, { ...input, text: 'Other' }, headers)).status).toBe(409)
  const { kinds } = await stream
  expect(kinds[0]).toBe('snapshot')
  expect(kinds).toContain('delta')
  const record = (await call('GET', `${juniper}?conversation_id=main`)).body
  expect(record.messages.filter(({ text }: { text: string }) => text === input.text)).toHaveLength(1)
  expect(record.messages.at(-1)).toMatchObject({ role: 'assistant', run_id: record.run.run_id })
  expect(record).toMatchObject({ has_active_run: false, run: { status: 'completed' } })
})

test('unknown and malformed requests are refused', async () => {
  expect((await call('GET', `${org}/nothing`)).status).toBe(404)
  expect((await call('GET', `${org}/agents/page?agnt=x`)).status).toBe(422)
  expect((await call('POST', `${juniper}/inputs`, { text: 'x' }, { 'Idempotency-Key': 'k' })).status).toBe(422)
  expect((await call('GET', '/api/v1/me', undefined, { Authorization: 'Bearer wrong' })).status).toBe(401)
})
