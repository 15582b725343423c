import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { mkdir, writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { pause } from '#shared/clock.ts'
import type { LocalHostRequester } from '#shared/local-agents/methods.ts'
import type { LocalEvent } from '#shared/local-agents/records.ts'
import { localReplyText } from '#shared/local-agents/reply-text.ts'
import { createConversation, createHostProfile, restingHistory } from '../testing/host-process.ts'
import { type ModelAnswer, type ModelQuestion, startModelServer } from '../testing/model-server.ts'

async function startAll(answer?: (question: ModelQuestion) => ModelAnswer) {
  const model = await startModelServer(answer)
  onTestFinished(() => model.close())
  const host = await createHostProfile({ NODE_USE_ENV_PROXY: '1', HTTP_PROXY: 'http://127.0.0.1:9' })
  await host.start()
  return { ...host, model, thread: await createConversation(host.client, model.endpoint) }
}

async function say(client: LocalHostRequester, threadId: string, text: string, attachments: string[] = []) {
  return client.request('submit', { threadId, operationId: randomUUID(), text, attachments })
}

async function lastStatus(client: LocalHostRequester, threadId: string) {
  return (await restingHistory(client, threadId)).events.at(-1)
}

test('a reply reads right for whoever follows it, comes late or looks away', async () => {
  const { client, thread } = await startAll()
  const text = 'one two three four five six seven eight nine ten'
  const { id } = await say(client, thread.id, text)

  const seen: LocalEvent[] = []
  const look = async () => {
    const after = seen.at(-1)?.cursor ?? 0
    seen.push(...(await client.request('events', { threadId: thread.id, after, includeOperations: true })))
  }
  while (localReplyText(seen).length < 15) await look()
  expect(localReplyText(seen).length).toBeLessThan(text.length)
  const { events } = await restingHistory(client, thread.id)
  await look()

  expect(localReplyText(seen)).toBe(`You said: ${text}`)
  expect(localReplyText(events)).toBe(`You said: ${text}`)
  expect(seen.at(-1)).toMatchObject({ kind: 'status', status: 'completed', operation: { id, status: 'completed' } })
})

test('a message empties the draft once, and one to a colleague goes to its inbox', async () => {
  const { client, model, profile, thread } = await startAll()
  const agents = await client.request('roster')
  const friend = await client.request('saveAgent', { name: 'Bo', folder: '/', runtime: agents[0]!.runtime })
  const message = { threadId: thread.id, operationId: randomUUID(), text: 'yes', attachments: [] }
  await client.request('saveDraft', { threadId: thread.id, draft: 'yes', attachments: [] })
  expect(await client.request('submit', message)).toMatchObject({ fresh: true, remainingDraft: { draft: '' } })
  await client.request('saveDraft', { threadId: thread.id, draft: 'written since', attachments: [] })
  expect(await client.request('submit', message)).toMatchObject({
    fresh: false,
    remainingDraft: { draft: 'written since' },
  })

  const note = join(profile.directory, 'note.txt')
  await writeFile(note, 'The door code is 4711.')
  const file = await client.request('importAsset', { path: note })
  await say(client, thread.id, 'Remember this', [file.id])
  await restingHistory(client, thread.id)
  expect(JSON.stringify(model.questions.at(-1)!.body.input)).toMatch(/yes.*You said: yes.*Remember this.*4711/)

  const sent = await say(client, thread.id, `@local-${friend.id} lunch?`)
  expect(await client.request('threads', { agentId: friend.id })).toMatchObject([{ id: sent.threadId, name: 'Inbox' }])
  await restingHistory(client, sent.threadId)
  expect(model.questions.at(-1)!.body).toMatchObject({
    instructions: expect.stringContaining('You are Bo,'),
    input: [{ role: 'user', content: 'lunch?' }],
  })

  const next = await client.request('createThread', { agentId: friend.id, handoffFrom: thread.id })
  const { imported } = await client.request('history', { threadId: next.id })
  expect(imported?.map(({ text }) => text).slice(0, 3)).toEqual(['yes', 'You said: yes', 'Remember this'])
  await expect(say(client, thread.id, ' ')).rejects.toThrow('Write a message first')
})

test('hosted models: what goes wrong is named, and asked for patience it waits', async () => {
  const answers: ModelAnswer[] = []
  const { client, model, thread } = await startAll(() => answers.shift() ?? { pieces: ['Fine.'] })
  const access = { endpoint: model.endpoint, key: 'bridge-key', scope: 'me' }
  const hosted = await client.request('saveQuillmarInference', { ...access, model: 'large' })
  expect(JSON.stringify(await client.request('inference'))).not.toMatch(/bridge-key|"quillmar","endpoint":"http/)
  await client.request('saveAgent', {
    id: thread.agentId,
    runtime: { kind: 'openclaw', inferenceConnectionId: hosted.id },
  })
  const { id: threadId } = await client.request('createThread', { agentId: thread.agentId })

  for (const [answer, status, failure] of [
    [{ status: 401 }, 'failed', 'quillmar-sign-in'],
    [{ status: 402 }, 'failed', 'quillmar-credit'],
    [{ status: 429, retryAfter: '3600' }, 'failed', 'quillmar-rate-limit'],
    [{ status: 404 }, 'failed', 'quillmar-model'],
    [{ status: 500 }, 'failed', 'quillmar-server'],
    [{ pieces: ['Half', ' of'], cutAfter: 1 }, 'failed', 'quillmar-unreachable'],
    [{ pieces: ['Long'], isCut: true }, 'failed', 'output-limit'],
    [{ status: 429 }, 'completed', undefined],
  ] as const) {
    answers.push(answer)
    await say(client, threadId, 'Hello')
    expect(await lastStatus(client, threadId)).toMatchObject({ status, ...(failure && { failure }) })
  }
  const { events } = await client.request('history', { threadId })
  expect(events.filter((event) => event.kind === 'status' && event.waitingFor)).toHaveLength(1)
  expect(model.questions.at(-1)!.authorization).toBe('Bearer bridge-key')

  // Signed out amid a reply, then in again.
  answers.push({ pieces: Array.from({ length: 200 }, () => 'on and '), everyMs: 50 })
  await say(client, threadId, 'Go on')
  while (!JSON.stringify(await client.request('history', { threadId })).includes('on and')) await pause(20)
  await client.request('lockQuillmarInference', { keys: ['bridge-key'] })
  expect(await lastStatus(client, threadId)).toMatchObject({ status: 'failed', failure: 'quillmar-sign-in' })
  expect(model.abandoned()).toBe(1)
  await client.request('unlockQuillmarInference', { ...access, key: 'new-key', id: hosted.id })
  const turn = await say(client, threadId, 'Again')
  expect(await lastStatus(client, threadId)).toMatchObject({ operationId: turn.id, status: 'completed' })
  await client.request('removeInference', { id: hosted.id })
  await say(client, threadId, 'Still there?')
  expect(await lastStatus(client, threadId)).toMatchObject({ status: 'failed', failure: 'inference-disconnected' })
})

test('a model with little room gets less to read, and answers all the same', async () => {
  const { client, profile, model, thread } = await startAll(({ body }) => {
    const hasRead = body.input.at(-1)!.type === 'function_call_output'
    const isTooMuch = JSON.stringify(body.input).length > 30_000
    const declined = { pieces: ['It is'], everyMs: 20, code: 'context_length_exceeded' }
    if (isTooMuch) return { ...declined, status: hasRead ? 400 : 0 }
    return hasRead ? { pieces: ['It is long.'] } : { call: { name: 'read', arguments: { path: 'long.txt' } } }
  })
  const folder = join(profile.directory, 'project')
  await mkdir(folder)
  await writeFile(join(folder, 'long.txt'), 'x'.repeat(50_000))
  await client.request('saveAgent', { id: thread.agentId, folder })
  const { id: threadId } = await client.request('createThread', { agentId: thread.agentId })
  for (const letter of ['a', 'b', 'c']) {
    const { id } = await say(client, threadId, letter.repeat(15_000))
    expect(await lastStatus(client, threadId)).toMatchObject({ status: 'completed' })
    const { events } = await client.request('history', { threadId })
    expect(localReplyText(events.filter(({ operationId }) => operationId === id))).toBe('It is long.')
  }
  // What was said long ago gives way to what it reads now.
  await writeFile(join(folder, 'long.txt'), 'x'.repeat(12_000))
  await say(client, threadId, 'd'.repeat(14_000))
  expect(await lastStatus(client, threadId)).toMatchObject({ status: 'completed' })
  expect(JSON.stringify(model.questions.at(-1)!.body.input)).toContain('x'.repeat(12_000))
})

test('an agent reads the page beside the conversation and works by the skills of its project', async () => {
  const commands: unknown[] = []
  const page = createServer(async (request, response) => {
    let body = ''
    for await (const chunk of request.setEncoding('utf8')) body += chunk
    commands.push([request.url, request.headers.authorization, JSON.parse(body)])
    response.end(JSON.stringify({ result: { url: 'https://a.test/', title: 'A', text: 'Open until six' } }))
  }).listen(0, '127.0.0.1')
  await once(page, 'listening')
  onTestFinished(() => void page.close())

  const { client, model, profile, thread } = await startAll(({ body }) =>
    body.input.at(-1)!.type === 'function_call_output'
      ? { pieces: ['Until six.'] }
      : { pieces: ['Let me look.'], call: { name: 'read_page', arguments: {} } },
  )
  const skill = join(profile.directory, 'project', '.agents', 'skills', 'hours')
  await mkdir(skill, { recursive: true })
  await writeFile(
    join(skill, 'SKILL.md'),
    '---\nname: Opening hours\ndescription: >-\n  Says when\n  it closes\n---\nBe brief.',
  )
  await client.request('saveAgent', { id: thread.agentId, folder: join(profile.directory, 'project') })
  const { id: threadId } = await client.request('createThread', { agentId: thread.agentId })
  expect(await client.request('commands', { threadId })).toEqual([
    { name: 'hours', description: 'Says when it closes', source: 'skill' },
  ])

  const opening = randomUUID()
  const desktopBrowser = { port: (page.address() as AddressInfo).port, token: 'page-token', opening }
  const message = { threadId, operationId: randomUUID(), text: '$hours When do they close?', attachments: [] }
  await client.request('submit', { ...message, desktopBrowser })
  const { events } = await restingHistory(client, threadId)
  expect(localReplyText(events)).toBe('Let me look.\n\nUntil six.')
  expect(events.filter(({ kind }) => kind === 'tool')).toMatchObject([
    { name: 'browser', phase: 'started', nativeTool: { status: 'running' } },
    { name: 'browser', phase: 'completed', nativeTool: { status: 'completed' } },
  ])
  expect(commands).toEqual([
    ['/desktop-browser', 'Bearer page-token', { threadId, opening, command: { action: 'read' } }],
  ])
  expect(model.questions[0]!.body.instructions).toContain('Be brief.')
})
