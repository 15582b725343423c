import type { ServerResponse } from 'node:http'
import { expect, test, vi } from 'vitest'
import type { StreamFrame } from '#bridge/records.ts'
import { startHttpServer } from '../testing/http-server.ts'
import { createConversationStreams } from './conversation-streams.ts'
import { createSignInHolder } from './credentials.ts'
import { createHttpClient } from './http-client.ts'

const { fetch } = createHttpClient()

async function setUp(start: (response: ServerResponse) => void = (response) => response.write(': open\n\n')) {
  const responses = new Map<string, ServerResponse>()
  const urls: string[] = []
  const origin = await startHttpServer((request, response) => {
    urls.push(request.url!)
    responses.set(new URL(request.url!, 'http://x').searchParams.get('conversation_id')!, response)
    response.setHeader('Content-Type', 'text/event-stream; charset=utf-8')
    start(response)
  })
  const frames: StreamFrame[] = []
  const session = { ...createSignInHolder(), signOuts: 0 }
  session.replace({ token: 'one', userId: 'user', organizationId: 'org_a' })
  const streams = createConversationStreams({
    origin,
    credentials: session.read,
    fetch,
    emit: (frame) => frames.push(frame),
    async unauthorized() {
      session.signOuts++
      streams.close()
    },
  })
  const open = (id: string) => streams.open({ id, agentId: 'agent_a', conversationId: id })
  return { streams, responses, frames, session, open, urls }
}

test('forwards events in order, however the bytes are cut, and says when the stream ends', async () => {
  const { open, responses, frames, urls } = await setUp()
  const stream = open('a')
  await vi.waitFor(() => expect(responses.has('a')).toBe(true), 10_000)
  const response = responses.get('a')!
  const bytes = Buffer.from('event: delta\ndata: größer\n\ndata: 2\n\n')
  const middle = bytes.indexOf(0xb6)
  response.write(bytes.subarray(0, middle))
  await new Promise((resolve) => setTimeout(resolve, 20))
  response.end(bytes.subarray(middle))
  await stream
  expect(frames).toEqual([
    { id: 'a', type: 'delta', data: 'größer' },
    { id: 'a', type: 'message', data: '2' },
    { id: 'a', type: 'disconnected' },
  ])
  expect(urls).toEqual([
    '/api/v1/organizations/org_a/agents/agent_a/orlet/events?conversation_id=a&device_activity_providers=codex%2Cmivet%2Cclaude',
  ])
})

test('a fifth stream silently replaces the oldest; after sleep each is to be opened anew', async () => {
  const { streams, open, responses, frames } = await setUp()
  const all = ['a', 'b', 'c', 'd', 'e'].map(open)
  await all[0]
  expect(frames).toEqual([])
  await vi.waitFor(() => expect(responses.size).toBeGreaterThanOrEqual(4), 10_000)
  streams.reconnect()
  await Promise.all(all)
  expect(frames).toEqual(['b', 'c', 'd', 'e'].map((id) => ({ id, type: 'disconnected' })))
})

test('nothing of an older sign-in reaches the page', async () => {
  const { open, responses, frames, session } = await setUp()
  const stream = open('a')
  await vi.waitFor(() => expect(responses.has('a')).toBe(true), 10_000)
  responses.get('a')!.write('data: begun')
  await new Promise((resolve) => setTimeout(resolve, 20))
  session.replace({ token: 'two', userId: 'user', organizationId: 'org_a' })
  responses.get('a')!.end(' before\n\n')
  await stream
  expect(frames).toEqual([])
})

test.each([
  ['another type', (response: ServerResponse) => response.setHeader('Content-Type', 'application/json').end('{}'), 1],
  ['a failure', (response: ServerResponse) => response.writeHead(503).end(), 1],
  ['an endless event', (response: ServerResponse) => response.write(`data: ${'x'.repeat(9 * 1024 * 1024)}`), 1],
  ['a 401', (response: ServerResponse) => response.writeHead(401).end(), 0],
])('%s ends the stream', async (name, start, ends) => {
  const { open, frames, session } = await setUp(start)
  await open('a')
  expect(frames).toEqual(ends ? [{ id: 'a', type: 'disconnected' }] : [])
  expect(session.signOuts).toBe(name === 'a 401' ? 1 : 0)
})

test('refuses a malformed subscription', async () => {
  const { open } = await setUp((response) => response.end())
  await open('c'.repeat(512))
  await expect(open('c'.repeat(520))).rejects.toThrow('Invalid conversation subscription')
})
