import { expect, test } from 'vitest'
import type { AgentThreadsPage, LocalThread } from '#ui/state/api/clients/threads.ts'
import { createThreadsStore } from './threads-store.ts'

const localThread = (id: number): LocalThread => ({
  id: `local_${id}`,
  native_thread_id: `native_${id}`,
  device_id: 'device_1',
  device_name: 'ada-studio',
  provider: 'codex',
  section: 'current',
  title: `Thread ${id}`,
  full_title: `Thread ${id}`,
  status: 'idle',
  last_activity_at: null,
  archived: false,
  can_archive: true,
})

const pageSize = 4

const emptyPage: AgentThreadsPage = {
  threads: [],
  next_cursor: null,
  local_threads: [],
  local_next_cursor: null,
  local_scope_key: 'scope',
  local_status_pending: false,
  local_activities: {},
  local_archived_count: 0,
  total_archived_count: null,
}

/** A service that answers what was true when it was asked, in an order of its own. */
function createSlowService(seed: number) {
  const archived = new Set<string>()
  const all = Array.from({ length: 10 }, (_, index) => localThread(index))
  const random = () => (seed = (seed * 16807) % 2147483647) / 2147483647
  const later = () => new Promise<void>((done) => void setTimeout(done, random() * 12))
  const listed = (isArchived: boolean) => all.filter(({ id }) => archived.has(id) === isArchived)
  const read = async (cursor: string | undefined, isArchived: boolean): Promise<AgentThreadsPage> => {
    const rows = listed(isArchived)
    const start = Number(cursor ?? 0)
    const page: AgentThreadsPage = {
      ...emptyPage,
      local_threads: rows.slice(start, start + pageSize).map((row) => ({ ...row, archived: isArchived })),
      local_next_cursor: start + pageSize < rows.length ? String(start + pageSize) : null,
      local_archived_count: archived.size,
    }
    await later()
    return page
  }
  return {
    listed,
    later,
    store: createThreadsStore({
      read: ({ localCursor, archived: only }) => read(localCursor, only === 'only'),
      async move({ id }, isArchive) {
        await later()
        if (isArchive) archived.add(id)
        else archived.delete(id)
        await later()
      },
      remembered: null,
      remember: () => undefined,
    }),
  }
}

const idsOf = (page: AgentThreadsPage | null) => page?.local_threads.map(({ id }) => id) ?? []

test.each([1, 2, 3, 4, 5, 6, 7, 8])(
  'whatever overlaps, no thread vanishes, doubles or comes back (%i)',
  async (seed) => {
    const { store, listed, later } = createSlowService(seed * 7919)
    const settled = new Map<string, boolean>()
    const wrong: string[] = []
    const stop = store.subscribe(() => {
      const { page, archived, moving } = store.getSnapshot()
      for (const ids of [idsOf(page), idsOf(archived)]) if (new Set(ids).size < ids.length) wrong.push('doubled')
      for (const [id, isArchived] of settled)
        if (!moving.has(id) && idsOf(isArchived ? page : archived).includes(id)) wrong.push(`${id} came back`)
    })
    const move = (thread: LocalThread | undefined) => {
      // Nobody can press a row that is on its way.
      if (!thread || store.getSnapshot().moving.has(thread.id)) return
      store.move(thread)
      settled.set(thread.id, !thread.archived)
    }
    await expect.poll(() => store.getSnapshot().page).not.toBeNull()
    store.setArchivedOpen(true)
    for (let round = 0; round < 6; round++) {
      store.loadMore()
      move(store.getSnapshot().page?.local_threads[round % 3])
      void store.reload()
      await later()
      move(store.getSnapshot().page?.local_threads[1])
      if (round === 3) move(store.getSnapshot().archived?.local_threads[0])
      store.loadMoreArchived()
      await later()
    }
    await expect.poll(() => store.getSnapshot().moving.size).toBe(0)
    await expect
      .poll(() => {
        if (store.getSnapshot().page?.local_next_cursor) store.loadMore()
        const { page, archived, isLoadingMore, isLoadingArchived } = store.getSnapshot()
        if (archived?.local_next_cursor) store.loadMoreArchived()
        return [idsOf(page).toSorted(), idsOf(archived).toSorted(), isLoadingMore, isLoadingArchived]
      })
      .toEqual([listed(false).map(({ id }) => id), listed(true).map(({ id }) => id), false, false])
    expect(wrong).toEqual([])
    stop()
  },
)

test('whoever waits for the threads gets them also after a read that failed', async () => {
  const reads: PromiseWithResolvers<AgentThreadsPage>[] = []
  const store = createThreadsStore({
    read() {
      reads.push(Promise.withResolvers())
      return reads.at(-1)!.promise
    },
    move: async () => undefined,
    remembered: null,
    remember: () => undefined,
  })
  const page = store.reload()
  reads[0]!.reject(new Error('Cut'))
  await expect.poll(() => store.getSnapshot().error).toBe('Cut')
  void store.reload()
  reads[1]!.resolve(emptyPage)
  expect(await page).toEqual(emptyPage)
})
