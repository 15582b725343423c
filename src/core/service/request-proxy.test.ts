import type { IncomingMessage, ServerResponse } from 'node:http'
import { gzipSync } from 'node:zlib'
import { expect, test } from 'vitest'
import { failureKind } from '#bridge/wire.ts'
import { inlineImageAccept, inlineImageMaxBytes } from '#shared/inline-media.ts'
import { createSignInHolder } from './credentials.ts'
import { readRequestBody, startHttpServer } from '../testing/http-server.ts'
import { createHttpClient } from './http-client.ts'
import { withPlatformHeader } from './platform-fetch.ts'
import { apiRequestTimeoutMs, createRequestProxy } from './request-proxy.ts'
import { createRequestRegistry } from './request-registry.ts'

const { fetch: httpFetch } = createHttpClient()
const agents = '/api/v1/organizations/org_a/agents'
const relayFile = `${agents}/agent_a/orlet/relay/files/file_1`

type Answer = (request: IncomingMessage, response: ServerResponse) => void

async function setUp(
  answer: Answer = (_, response) => void response.end('{}'),
  options: Partial<Parameters<typeof createRequestProxy>[0]> = {},
) {
  const seen: { line: string; headers: IncomingMessage['headers']; body: string }[] = []
  const origin = await startHttpServer(async (request, response) => {
    const body = await readRequestBody(request)
    seen.push({ line: `${request.method} ${request.url}`, headers: request.headers, body })
    answer(request, response)
  })
  const session = { ...createSignInHolder(), signOuts: 0 }
  session.replace({ token: 'secret', userId: 'user', organizationId: 'org_a' })
  const run = createRequestProxy({
    origin,
    credentials: session.read,
    async signOut() {
      session.signOuts++
      session.replace(null)
    },
    platformFetch: withPlatformHeader(origin, httpFetch),
    httpFetch,
    isPackaged: true,
    ...options,
  })
  const send = (request: object, signal = new AbortController().signal) => run(signal, { method: 'GET', ...request })
  return { origin, seen, session, send }
}

test('reads what the service says of its devices, and takes no answer for a failure', async () => {
  const observed: unknown[] = []
  const answers = [null, '{"devices":[]}']
  const { send } = await setUp(
    (_, response) => {
      const body = answers.shift()
      if (body) response.end(body)
      else response.writeHead(204).end()
    },
    { observeDeliveryPolicy: async (answer) => void observed.push(answer) },
  )
  const path = '/api/v1/organizations/org_a/devices'
  expect(await send({ path: `${path}/device_registration_a/projects/project_a`, method: 'DELETE' })).toMatchObject({
    status: 204,
  })
  await send({ path })
  expect(observed).toEqual([{ devices: [] }])
})

test('adds the token and passes on only what the page may set', async () => {
  const { seen, send } = await setUp((_, response) => {
    response.writeHead(201, { 'Content-Type': 'text/plain', 'Set-Cookie': 'a=b' }).end('done')
  })
  const headers = {
    'Idempotency-Key': 'k'.repeat(256),
    'X-Quillmar-Input-Delivery': 'durable',
    Cookie: 'x',
    Accept: 'y',
  }
  const answer = await send({ path: agents, method: 'POST', body: '', headers })
  expect(answer).toEqual({
    status: 201,
    headers: { 'Content-Type': 'text/plain' },
    body: new TextEncoder().encode('done'),
  })
  await send({ path: `${agents}/agent_a/file`, method: 'PUT', bytes: new Uint8Array([65, 66]) })

  const [first, second] = seen
  expect(first!.headers).toMatchObject({
    authorization: 'Bearer secret',
    accept: 'application/json',
    'content-type': 'application/json',
    'x-quillmar-platform': 'desktop',
    'x-quillmar-input-delivery': 'durable',
    'idempotency-key': headers['Idempotency-Key'],
  })
  expect(first!.headers.cookie).toBeUndefined()
  expect(second).toMatchObject({ body: 'AB', headers: { 'content-type': 'application/octet-stream' } })
})

test.each([
  [{ path: agents, method: 'OPTIONS' }, 'Invalid agent request'],
  [{ path: agents, method: 'POST', bytes: new Uint8Array(1) }, 'Invalid agent request'],
  [{ path: agents, method: 'PUT', bytes: new Uint8Array(1), body: 'x' }, 'Invalid agent request'],
  [{ path: '/api/v1/organizations/org_b/agents' }, 'Unsupported API path'],
  [{ path: agents, headers: { 'Idempotency-Key': 'k'.repeat(257) } }, 'Invalid request identity'],
  [{ path: agents, headers: { 'Idempotency-Key': 'a\r\nb: c' } }, 'Invalid request identity'],
  [{ path: agents, headers: { 'X-Quillmar-Input-Delivery': 'fast' } }, 'Invalid input delivery preference'],
  [{ path: agents, headers: { 'X-Quillmar-Requester-Id': 'a b' } }, 'Invalid input requester'],
  [{ path: agents, responseType: 'relay-file' }, 'Choose a Relay attachment.'],
  [{ path: `${relayFile}?a=1`, responseType: 'relay-file' }, 'Choose a Relay attachment.'],
])('refuses %o before anything is sent', async (request, message) => {
  const { seen, send } = await setUp()
  await expect(send(request)).rejects.toThrow(message)
  expect(seen).toEqual([])
})

test('a 401 signs out once, and answers of an older sign-in are withheld', async () => {
  const { seen, session, send } = await setUp((_, response) => void response.writeHead(401).end('expired'))
  const [first, second] = await Promise.all([send({ path: agents }), send({ path: '/api/v1/me' })])
  expect([first.status, second.status, session.signOuts]).toEqual([401, 401, 1])
  expect(first.body.byteLength + second.body.byteLength).toBe('expired'.length)
  expect(await send({ path: agents })).toEqual({ status: 401, headers: {}, body: new Uint8Array(0) })
  expect(seen).toHaveLength(2)
})

test.each([
  ['GET', 200, 'answered'],
  ['GET', 404, 'network'],
  ['DELETE', 200, 'network'],
  ['DELETE', 404, 'network'],
  ['POST', 413, 'answered'],
] as const)('a web page that answers a %s with %i: %s', async (method, status, outcome) => {
  const { session, send } = await setUp((_, response) => {
    response.writeHead(status, { 'Content-Type': 'text/html; charset=utf-8' }).end('<!doctype html><h1>Hotel</h1>')
  })
  expect(await send({ path: agents, method }).then(() => 'answered', failureKind)).toBe(outcome)
  expect(session.signOuts).toBe(0)
})

test.each([
  ['an image', inlineImageAccept, 200, { 'Content-Type': 'image/png; a=b' }, 3, 200],
  ['a page instead of an image', inlineImageAccept, 200, { 'Content-Type': 'text/html' }, 3, 415],
  [
    'an image announced too large',
    inlineImageAccept,
    200,
    { 'Content-Type': 'image/png', 'Content-Length': inlineImageMaxBytes + 1 },
    inlineImageMaxBytes + 1,
    415,
  ],
  [
    'an image that grows too large',
    inlineImageAccept,
    200,
    { 'Content-Type': 'image/png' },
    inlineImageMaxBytes + 1,
    413,
  ],
  ['a video', 'video/*', 206, { 'Content-Type': 'video/mp4' }, 3, 206],
  ['JSON instead of a video', 'video/*', 200, { 'Content-Type': 'application/json' }, 3, 415],
  ['a missing video', 'video/*', 404, { 'Content-Type': 'application/json' }, 3, 404],
] as const)('%s', async (_, accept, status, headers, length, expected) => {
  const { send } = await setUp((__, response) => void response.writeHead(status, headers).end(Buffer.alloc(length)))
  const answer = await send({ path: `${agents}/agent_a/files/1`, headers: { Accept: accept } })
  expect([answer.status, answer.body.byteLength]).toEqual([expected, expected === status ? length : 0])
})

test('an answer that unpacks to more than the memory should hold is cut off', async () => {
  const packed = gzipSync(Buffer.alloc(65 * 2 ** 20, ' '))
  const { send } = await setUp((_, response) => {
    response.writeHead(200, { 'Content-Type': 'application/json', 'Content-Encoding': 'gzip' }).end(packed)
  })
  const read = await send({ path: agents })
  expect([read.status, new TextDecoder().decode(read.body)]).toEqual([413, expect.stringContaining('too large')])
  // A change was made all the same, and must not look refused.
  const written = await send({ path: agents, method: 'POST', body: '{}' })
  expect([written.status, written.body.byteLength]).toEqual([200, 0])
})

test.each([
  ['sound', 5, {}, null],
  ['too long', 4, {}, 'File size did not match. Try again.'],
  ['too short', 6, {}, 'File download was incomplete. Try again.'],
  ['gone', 5, { download_url: '/gone' }, 'File could not be downloaded. Try again.'],
  ['named with a line break', 5, { filename: 'a\nb' }, 'Relay attachment is unavailable.'],
  ['described without an end', 5, { more: 'x'.repeat(2 ** 20) }, 'Relay attachment is unavailable.'],
])('a relay file that is %s', async (_, size, changes, message) => {
  const { origin, seen, send } = await setUp((request, response) => {
    if (request.url === '/file') return void response.end('12345')
    if (request.url === '/gone') return void response.writeHead(410).end()
    const record = { id: 'file_1', filename: 'a.txt', size_bytes: size, download_url: '/file', ...changes }
    response.end(JSON.stringify({ ...record, download_url: origin + record.download_url }))
  })
  const file = send({ path: relayFile, responseType: 'relay-file' })
  if (message) return expect(file).rejects.toThrow(message)
  expect(await file).toMatchObject({ status: 200, filename: 'a.txt', body: new TextEncoder().encode('12345') })
  expect(seen[1]!.headers.authorization).toBeUndefined()
  expect(seen[1]!.headers['x-quillmar-platform']).toBeUndefined()
})

test('every failure tells the page whether another try may help', async () => {
  const { send } = await setUp((request, response) => {
    if (request.url!.endsWith('/drop')) request.socket.destroy()
    if (request.url!.endsWith('/cut')) {
      response.writeHead(200, { 'Content-Length': 10 }).write('abc')
      setTimeout(() => response.destroy(), 20)
    }
  })
  const kindOf = (path: string, signal?: AbortSignal) =>
    send({ path: `${agents}/${path}` }, signal).then(() => 'answered', failureKind)
  expect(await kindOf('drop')).toBe('network')
  expect(await kindOf('cut')).toBe('network')
  expect(await kindOf('silent', AbortSignal.timeout(50))).toBe('timeout')
  const registry = createRequestRegistry()
  const run = (signal: AbortSignal) => kindOf('silent', signal)
  const waiting = registry.run('page', 'one', run)
  await expect(registry.run('page', 'one', run)).rejects.toThrow('Request identity already in use')
  const other = registry.run('page', 'two', run)
  registry.cancel('another page', 'one')
  registry.cancel('page', 'one')
  expect(await waiting).toBe('aborted')
  registry.forget('page')
  expect(await other).toBe('aborted')
  await expect(registry.run('page', 'a b', run)).rejects.toThrow('Invalid request identity')
})

test.each([
  ['POST', `${agents}/agent_a/orlet/threads`, 250_000],
  ['GET', `${agents}/agent_a/orlet/threads`, 30_000],
  ['PUT', `${agents}/agent_a/orlet/attachments/1/parts/12`, 180_000],
  ['PATCH', `${agents}/agent_a/brannek/runtime`, 130_000],
  ['GET', `${agents}/agent_a/orlet/library/file_1/download`, 180_000],
])('%s %s may take %i ms', (method, path, limit) => {
  expect(apiRequestTimeoutMs(method, path)).toBe(limit)
})
