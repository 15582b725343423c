import { afterAll, beforeEach, expect, test, vi } from 'vitest'
import type { BridgedRequest } from '#bridge/records.ts'
import { TavApiError } from '#shared/api-error.ts'
import { createApiClient } from '#ui/state/api/api-client.ts'
import { createAttachmentUploader } from './attachment-uploader.ts'
import { withPartUploadSlot } from './part-slots.ts'
import { uploadAttachmentParts } from './upload-parts.ts'
import { createUploadSession } from './upload-session.ts'

/** What this test uses of the stand-in service. It is a program for Node, which the page's type check cannot read. */
interface StandIn {
  listen(): Promise<{ readonly origin: string; close(): Promise<void> }>
  readonly faults: { set(changes: { requests?: object[]; signIn?: string }): void; clear(): void }
  readonly log: { find(piece: string): { method: string; path: string; status: number }[]; clear(): void }
  readonly state: { readonly attachments: Map<string, { readonly parts: Map<number, Uint8Array>; ready: boolean }> }
}

const servicePath = '../../../../../service/create-service.ts'
const { createStandInService } = (await import(/* @vite-ignore */ servicePath)) as { createStandInService(): StandIn }
const service = createStandInService()
const { origin, close } = await service.listen()
afterAll(close)

service.faults.set({ signIn: 'approve' })
const post = async (path: string, body: object) => {
  const answer = await fetch(origin + path, { method: 'POST', body: JSON.stringify(body) })
  return (await answer.json()) as { login_id: string; polling_token: string; api_token: string }
}
const login = await post('/api/v1/auth/cli/start', { name: 'Test', client_kind: 'desktop', intent: 'signin' })
const { api_token } = await post('/api/v1/auth/cli/exchange', {
  login_id: login.login_id,
  polling_token: login.polling_token,
})

const running = new Map<string, AbortController>()
const { conversations: client } = createApiClient({
  async request({ requestId = '', method, path, body, bytes }: BridgedRequest) {
    const call = new AbortController()
    running.set(requestId, call)
    try {
      const answer = await fetch(origin + path, {
        method,
        headers: { Authorization: `Bearer ${api_token}` },
        ...(method !== 'GET' && { body: bytes ? new Uint8Array(bytes) : body }),
        signal: call.signal,
      })
      return { status: answer.status, headers: {}, body: new Uint8Array(await answer.arrayBuffer()) }
    } catch {
      throw Object.assign(new Error('The request failed'), { kind: call.signal.aborted ? 'aborted' : 'network' })
    }
  },
  cancelRequest: async (requestId) => running.get(requestId)?.abort(),
})

const scope = { organizationId: 'org_tern', agentId: 'agent_juniper' }
const partSize = 1024 * 1024
const bytes = Uint8Array.from({ length: 2.5 * partSize }, (_, index) => index % 251)
const newFile = () => new File([bytes], 'fares.csv', { type: 'text/csv' })

const partsSent = () => service.log.find('PUT /parts/').map(({ path }) => Number(path.at(-1)))
const storedBytes = (id: string) => {
  const parts = [...service.state.attachments.get(id)!.parts].toSorted(([a], [b]) => a - b)
  return Buffer.concat(parts.map(([, part]) => part))
}

beforeEach(() => {
  service.faults.clear()
  service.log.clear()
})

test.each([
  ['one part answers 503 once', { do: 'answer', status: 503, times: 1 }],
  ['the line is cut in the middle of a part', { do: 'cut-after', times: 1 }],
])('%s, and the file arrives whole', async (_, fault) => {
  service.faults.set({ requests: [{ on: 'PUT /parts/1', ...fault }] })
  const progress: number[] = []
  const wait = vi.fn(async () => undefined)
  const stored = await uploadAttachmentParts(client, scope, newFile(), {
    wait,
    onProgress: (sent) => progress.push(sent),
  })
  expect(stored.status).toBe('ready')
  expect(wait.mock.calls).toEqual([[1000, expect.any(AbortSignal)]])
  expect(partsSent().toSorted((a, b) => a - b)).toEqual([0, 1, 1, 2])
  expect([progress[0], progress.at(-1)]).toEqual([0, bytes.length])
  expect(storedBytes(stored.id).equals(bytes)).toBe(true)
})

test('three failures end the upload, and a retry sends only what is missing', async () => {
  const upload = createAttachmentUploader(client, scope)
  const file = newFile()
  const session = createUploadSession()
  service.faults.set({ requests: [{ on: 'PUT /parts/2', do: 'answer', status: 500 }] })
  const wait = vi.fn(async () => undefined)
  await expect(uploadAttachmentParts(client, scope, file, { session, wait, concurrency: 1 })).rejects.toThrow()
  expect(wait.mock.calls).toEqual([
    [1000, expect.any(AbortSignal)],
    [2000, expect.any(AbortSignal)],
  ])
  service.faults.clear()
  service.log.clear()
  const progress: number[] = []
  await upload(file, { session, onProgress: (sent) => progress.push(sent) })
  expect(partsSent()).toEqual([2])
  expect(progress).toEqual([2 * partSize, bytes.length])
})

test('an upload that the service has forgotten starts anew at the next try', async () => {
  const session = createUploadSession()
  const file = newFile()
  service.faults.set({ requests: [{ on: 'POST /complete', do: 'answer', status: 404, times: 1 }] })
  await expect(uploadAttachmentParts(client, scope, file, { session })).rejects.toThrow(TavApiError)
  expect(session).toEqual({ attachment: undefined, stored: new Set() })
  await uploadAttachmentParts(client, scope, file, { session })
  expect(partsSent()).toHaveLength(6)
})

test('a refused part ends the upload at once', async () => {
  service.faults.set({ requests: [{ on: 'PUT /parts/', do: 'answer', status: 400, error: 'Too many files.' }] })
  const wait = vi.fn(async () => undefined)
  await expect(uploadAttachmentParts(client, scope, newFile(), { wait })).rejects.toThrow('Too many files.')
  expect(wait).not.toHaveBeenCalled()
})

test('an aborted upload gives its slots back, whether it sends, pauses or waits for its turn', async () => {
  const reason = new Error('left')
  const aborted = async (requests: object[], whenToAbort: () => void) => {
    service.faults.set({ requests })
    const abort = new AbortController()
    const upload = uploadAttachmentParts(client, scope, newFile(), { signal: abort.signal })
    await vi.waitFor(whenToAbort)
    abort.abort(reason)
    await expect(upload).rejects.toBe(reason)
  }
  const wasAsked = () => expect(partsSent().length).toBeGreaterThan(0)
  await aborted([{ on: 'PUT /parts/', do: 'slow', ms: 60_000 }], wasAsked)
  await aborted([{ on: 'PUT /parts/', do: 'answer', status: 503 }], wasAsked)

  const others = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  const busy = others.map(({ promise }) => withPartUploadSlot(() => promise))
  service.log.clear()
  await aborted([], () => expect(service.log.find('POST /attachments')).toHaveLength(1))
  for (const { resolve } of others) resolve()
  await Promise.all(busy)

  service.faults.clear()
  expect((await uploadAttachmentParts(client, scope, newFile())).status).toBe('ready')
})
