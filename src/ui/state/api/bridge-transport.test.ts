import { expect, test, vi } from 'vitest'
import type { BridgedRequest, BridgedResponse } from '#bridge/records.ts'
import { TavApiError } from '#shared/api-error.ts'
import { inlineImageAccept } from '#shared/inline-media.ts'
import { anything, number, object, recordOf } from '#shared/readers.ts'
import { createBridgeSend, type RequestBridge } from './bridge-transport.ts'
import { createApiRequest } from './request.ts'

const answer = (status: number, body = ''): BridgedResponse => ({
  status,
  headers: { 'Content-Type': 'application/json' },
  body: new TextEncoder().encode(body),
})

function bridgeAnswering(response: BridgedResponse) {
  const sent: BridgedRequest[] = []
  const bridge: RequestBridge = {
    request: async (request) => {
      sent.push(request)
      return response
    },
  }
  return { sent, request: createApiRequest(createBridgeSend(bridge)) }
}

const agent = { organizationId: 'org_1', agentId: 'agent_1' }
const path = '/api/v1/organizations/org_1/agents/agent_1'

test.each([
  [
    'GET /agents/{agentId}',
    { query: { cursor: undefined, 'ids[]': ['a', 'b'] } },
    { method: 'GET', path: `${path}?ids%5B%5D=a&ids%5B%5D=b` },
  ],
  ['DELETE /agents/{agentId}', {}, { method: 'DELETE', path, body: '' }],
  ['POST /agents/{agentId}', { body: { a: 1 } }, { method: 'POST', path, body: '{"a":1}' }],
  ['PUT /agents/{agentId}', { body: Uint8Array.of(1, 255) }, { method: 'PUT', path, bytes: Uint8Array.of(1, 255) }],
  [
    'POST /agents/{agentId}',
    { headers: { 'Idempotency-Key': 'k', 'X-Quillmar-Input-Delivery': 'durable', 'X-Quillmar-Requester-Id': 'u' } },
    {
      method: 'POST',
      path,
      body: '',
      headers: { 'Idempotency-Key': 'k', 'X-Quillmar-Input-Delivery': 'durable', 'X-Quillmar-Requester-Id': 'u' },
    },
  ],
  [
    'GET /agents/{agentId}',
    { headers: { Accept: inlineImageAccept } },
    { method: 'GET', path, headers: { Accept: inlineImageAccept } },
  ],
  [
    'GET /agents/{agentId}',
    { headers: { Accept: 'text/html', 'X-Quillmar-Input-Delivery': 'soon' } },
    { method: 'GET', path },
  ],
] as const)('%s %o crosses as one bridged request', async (route, options, expected) => {
  const { sent, request } = bridgeAnswering(answer(204))
  expect(await request(route, agent, anything, options)).toBeNull()
  expect(sent).toEqual([{ ...expected, requestId: expect.any(String) }])
})

test('a refusal becomes the error that a screen shows', async () => {
  const { request } = bridgeAnswering(answer(409, '{"error":"Changed","details":["by Ines"]}'))
  await expect(request('GET /agents/{agentId}', agent, object)).rejects.toEqual(
    new TavApiError('Changed: by Ines', { status: 409, body: { error: 'Changed', details: ['by Ines'] } }),
  )
})

test('a page that answers in place of the service fails in plain words, and is worth another try', async () => {
  const { request } = bridgeAnswering(answer(200, '<html>'))
  const failure = await request('GET /agents/{agentId}', agent, object).catch((error: unknown) => error)
  expect(failure).toMatchObject({ message: expect.stringContaining('could not be read'), kind: 'network' })
  const { request: ask } = bridgeAnswering(answer(200, '[]'))
  await expect(ask('GET /agents/{agentId}', agent, object)).rejects.toThrow('could not be read')
})

test('a call that gives nothing asks only for the status', async () => {
  const { request } = bridgeAnswering(answer(200, 'OK'))
  await expect(request.done('DELETE /agents/{agentId}', agent)).resolves.toBeUndefined()
  await expect(bridgeAnswering(answer(500)).request.done('DELETE /agents/{agentId}', agent)).rejects.toThrow(
    TavApiError,
  )
})

test('a change that is answered without a word has succeeded, and gives what is there now', async () => {
  const changed = recordOf<{ version: number }>({ version: number }, {})
  const request = createApiRequest(
    createBridgeSend({
      request: async ({ method }) => (method === 'GET' ? answer(200, '{"version":2}') : answer(204)),
    }),
  )
  expect(await request('PATCH /agents/{agentId}', agent, changed, { body: {} })).toEqual({ version: 2 })
})

test('an aborted call is cancelled in the core and never gives the late answer', async () => {
  const running = Promise.withResolvers<BridgedResponse>()
  const bridge = { request: vi.fn(() => running.promise), cancelRequest: vi.fn(async () => undefined) }
  const request = createApiRequest(createBridgeSend(bridge as unknown as RequestBridge))
  const abort = new AbortController()
  const call = request('GET /agents/{agentId}', { ...agent, signal: abort.signal }, object)
  await vi.waitFor(() => expect(bridge.request).toHaveBeenCalled())
  abort.abort(new Error('left'))
  running.resolve(answer(200, '{}'))
  await expect(call).rejects.toThrow('left')
  const [[{ requestId }]] = bridge.request.mock.calls as unknown as [[BridgedRequest]]
  expect(bridge.cancelRequest.mock.calls).toEqual([[requestId]])
  await expect(request('GET /agents/{agentId}', { ...agent, signal: abort.signal }, object)).rejects.toThrow('left')
  expect(bridge.request).toHaveBeenCalledTimes(1)
})

test('leaving cuts off neither a change nor its answer, but what only asks', async () => {
  const bridge = { request: vi.fn(async () => answer(200, '{}')), cancelRequest: vi.fn(async () => undefined) }
  const request = createApiRequest(createBridgeSend(bridge as unknown as RequestBridge))
  const left = { ...agent, signal: AbortSignal.abort(new Error('left')) }
  await expect(request('PATCH /agents/{agentId}', left, object)).resolves.toEqual({})
  await expect(request('POST /agents/{agentId}', left, object, { canEnd: true })).rejects.toThrow('left')
  expect(bridge.request).toHaveBeenCalledTimes(1)
})
