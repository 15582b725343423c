import { expect, test } from 'vitest'
import type { LocalThreadDetail } from '#ui/state/api/local-thread-records.ts'
import { createLocalThreadDraftStore } from '#ui/state/cache/local-thread-draft.ts'
import { createRequests, type LocalThreadApi, type RequestsState } from './requests.ts'

test('a message that was under way when the person left is confirmed by itself when they come back', async () => {
  const keys: string[] = []
  let isDone = false
  const answer = () => ({ id: 'op', state: isDone ? 'completed' : 'queued', ...(isDone && { result: { ok: true } }) })
  const api = {
    create: async ({ body }: { body: { key: string } }) => {
      keys.push(body.key)
      return answer()
    },
    read: async () => answer(),
  } as unknown as LocalThreadApi
  const draft = createLocalThreadDraftStore(null, async () => {})
  const open = () => {
    let state: RequestsState & { thread: LocalThreadDetail | null } = {
      thread: { provider: 'codex', can_send: true, can_end: true } as LocalThreadDetail,
      ...{ isRestored: false, releaseError: null, refusedKey: null },
    }
    const requests = createRequests({
      ...{ api, draft, releases: { read: () => null, save() {}, clear() {} } },
      getState: () => state,
      change: (update) => (state = { ...state, ...update }),
      confirmed: async () => {},
    })
    requests.restore()
    requests.resume()
    return requests
  }
  const leaveWith = async (action: 'turns.start' | 'threads.end') => {
    const requests = open()
    const written = requests.write(action, { text: 'Go on' })
    await expect.poll(() => draft.getSnapshot().draft.receipt?.state).toBe('queued')
    requests.stop()
    await written
    isDone = true
  }
  draft.update((value) => ({ ...value, text: 'Go on' }))
  await leaveWith('turns.start')
  open()
  await expect.poll(() => draft.getSnapshot().draft).toMatchObject({ text: '', error: null, busy: false })
  expect(keys).toHaveLength(1)

  // An end is a decision of its own.
  isDone = false
  await leaveWith('threads.end')
  open()
  expect(draft.getSnapshot().draft).toMatchObject({
    error: expect.stringContaining('Observation stopped'),
    busy: false,
  })
})
