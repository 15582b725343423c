import { afterAll, beforeEach, expect, test, vi } from 'vitest'
import type { BridgedRequest } from '#bridge/records.ts'
import { createApiClient } from '../api/api-client.ts'
import { createLocalThreadDraftStore } from '../cache/local-thread-draft.ts'
import type { LocalThreadDraft } from '../cache/rows.ts'
import { createThreadAdoption } from './thread-adoption.ts'

/** What this test uses of the stand-in service. It is a program for Node, which the page's type check cannot read. */
interface StandIn {
  listen(): Promise<{ readonly origin: string; close(): Promise<void> }>
  readonly faults: { set(changes: object): void; clear(): void }
  readonly log: { find(piece: string): { body?: string; status: number }[]; clear(): void }
}

const servicePath = '../../../../service/create-service.ts'
const { createStandInService } = (await import(/* @vite-ignore */ servicePath)) as { createStandInService(): StandIn }
const service = createStandInService()
const { origin, close } = await service.listen()
afterAll(close)

service.faults.set({ signIn: 'approve' })
const post = async (path: string, body: object) =>
  (await (await fetch(origin + path, { method: 'POST', body: JSON.stringify(body) })).json()) as Record<string, string>
const login = await post('/api/v1/auth/cli/start', { name: 'Test', client_kind: 'desktop', intent: 'signin' })
const { login_id, polling_token } = login
const { api_token } = await post('/api/v1/auth/cli/exchange', { login_id, polling_token })

const { localThreadAdoption } = createApiClient({
  async request({ method, path, body }: BridgedRequest) {
    const headers = { Authorization: `Bearer ${api_token}`, 'Content-Type': 'application/json' }
    const answer = await fetch(origin + path, { method, headers, ...(body !== undefined && { body }) })
    return { status: answer.status, headers: {}, body: new Uint8Array(await answer.arrayBuffer()) }
  },
})
const api = localThreadAdoption({ organizationId: 'org_tern', agentId: 'agent_moss' })
const request = { device_id: 'device_registration_ada_studio', provider: 'codex', thread_id: 'native_1' } as const

beforeEach(() => {
  service.faults.clear()
  service.log.clear()
})

/** A computer whose page can be opened again and again. */
function createDesktop(link: (key: string) => Promise<void> = async () => undefined) {
  let disk: LocalThreadDraft | null = null
  const linked: string[] = []
  return {
    linked,
    openPage() {
      const draft = createLocalThreadDraftStore(disk, async (saved) => {
        disk = structuredClone(saved)
      })
      const linkOnce = async (key: string) => {
        linked.push(key)
        await link(key)
      }
      return createThreadAdoption({ api, draft, link: linkOnce })
    },
  }
}

const keysSent = () => new Set(service.log.find('/orlet/local_threads').flatMap(({ body }) => body || []))

test('cut lines, a lost link and closed pages in any order make one adoption', async () => {
  const cuts = ['cut-before', 'cut-after'].flatMap((fault) =>
    ['POST /local_threads', 'GET /operations/'].map((on) => ({ on, do: fault, times: 1 })),
  )
  for (const [course, fault] of [...cuts, null].entries()) {
    service.log.clear()
    service.faults.set({ requests: fault ? [fault] : [] })
    let links = 0
    const desktop = createDesktop(async () => {
      if (++links === 1) throw new Error('The host has ended')
    })
    let page = desktop.openPage()
    const begun = page.start(request)
    if (course % 2 === 0) {
      await vi.waitFor(() => expect(keysSent().size).toBe(1))
      page.stop()
      page = desktop.openPage()
    }
    await begun
    for (let looks = 0; page.getSnapshot().pending && looks < 6; looks++) {
      expect(page.getSnapshot().canDismiss).toBe(false)
      await expect(page.start(request)).rejects.toThrow('Check the saved adoption request first.')
      await page.check()
      if (!page.getSnapshot().pending) break
      page.stop()
      page = desktop.openPage()
    }
    expect(page.getSnapshot()).toMatchObject({ pending: false, error: null, receipt: null })
    expect(new Set(desktop.linked).size, JSON.stringify(fault)).toBe(1)
    expect(keysSent().size).toBe(1)
  }
})

test.each([
  ['refused', { requests: [{ on: 'POST /local_threads', do: 'answer', status: 422, error: 'No.' }] }, 'No.', true],
  ['lost', { requests: [{ on: 'GET /operations/', do: 'answer', status: 404, error: 'Gone.' }] }, 'Gone.', true],
  [
    'declined by the computer',
    { commands: [{ action: 'threads.adopt', do: 'refuse', error: 'Busy.' }] },
    'Busy.',
    true,
  ],
  [
    'expired',
    {
      records: [
        { on: 'GET /operations/', member: 'operation.result_expired', value: true },
        { on: 'GET /operations/', member: 'operation.references' },
      ],
    },
    'This cached result expired. Refresh the local thread to read it again.',
    true,
  ],
  [
    'another one’s',
    { records: [{ on: 'POST /local_threads', member: 'operation.provider', value: 'claude' }] },
    'The computer returned a different adoption receipt.',
    true,
  ],
  [
    'of another thread',
    { records: [{ on: 'GET /operations/', member: 'operation.references.thread_id', value: 'native_2' }] },
    'The computer did not confirm this native conversation. Check the same request.',
    true,
  ],
  [
    'in doubt',
    { commands: [{ action: 'threads.adopt', do: 'doubt' }] },
    'Codex did not confirm this request. Inspect the thread before sending again.',
    false,
  ],
  ['unreachable', { requests: [{ on: 'POST /local_threads', do: 'answer', status: 503 }] }, 'The service', false],
])('a request that is %s can be dismissed only when nothing comes of it any more', async (_, faults, error, isOver) => {
  service.faults.set(faults)
  const { linked, openPage } = createDesktop()
  const page = openPage()
  await page.start(request)
  expect(page.getSnapshot()).toMatchObject({ pending: true, busy: false, canDismiss: isOver })
  expect(page.getSnapshot().error).toContain(error)
  expect(page.dismiss()).toBe(isOver)
  service.faults.clear()
  if (!isOver) return
  await page.start(request)
  expect(linked).toHaveLength(1)
  expect(page.getSnapshot().pending).toBe(false)
})
