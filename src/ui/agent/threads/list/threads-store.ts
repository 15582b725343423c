import { errorText } from '#shared/api-error.ts'
import { createSnapshotStore, type ReadableStore } from '#shared/snapshot-store.ts'
import { pollWhileVisible } from '#ui/base/common/poll-while-visible.ts'
import type { AgentThreadsPage, LocalThread } from '#ui/state/api/clients/threads.ts'
import { threadRefreshInterval } from './cloud-groups.ts'
import {
  isSameLocalThread,
  loadLocalThreadsUpTo,
  mergeLocalThreadsPage,
  mergeRefreshedThreads,
  sameLocalScope,
  withoutLocalThread,
} from './local-pages.ts'
import { reuseRows } from './reuse-rows.ts'

export interface MoveFailure {
  readonly text: string
  /** Where the thread stood. A computer may be late, and the thread has moved after all. */
  readonly wasArchived: boolean
}

export interface ThreadsState {
  /** Null before the first answer. */
  readonly page: AgentThreadsPage | null
  readonly isArchivedOpen: boolean
  /** Null while it is closed, and until it has come. */
  readonly archived: AgentThreadsPage | null
  readonly isLoadingMore: boolean
  readonly isLoadingArchived: boolean
  /** Local threads that are being archived or restored. They are in no list meanwhile. */
  readonly moving: ReadonlySet<string>
  /** Why a local thread could not be moved, by its id. */
  readonly failures: ReadonlyMap<string, MoveFailure>
  readonly error: string | null
}

export interface ThreadsStore extends ReadableStore<ThreadsState> {
  /** Reads everything anew, now. Gives the page once a read succeeds, which may be a later one. */
  reload(): Promise<AgentThreadsPage>
  loadMore(): void
  setArchivedOpen(isOpen: boolean): void
  loadMoreArchived(): void
  /** Archives a thread, or restores an archived one. */
  move(thread: LocalThread): void
}

export interface ThreadsSource {
  read(options: {
    readonly localCursor?: string | undefined
    readonly archived?: 'only'
    readonly signal: AbortSignal
  }): Promise<AgentThreadsPage>
  move(thread: LocalThread, isArchive: boolean, signal: AbortSignal): Promise<void>
  /** What was seen the last time. */
  readonly remembered: AgentThreadsPage | null
  remember(page: AgentThreadsPage): void
}

/** One load at a time; a new one ends the one before. */
function createLane() {
  let running: AbortController | null = null
  return {
    isRunning: () => running !== null,
    stop() {
      running?.abort()
      running = null
    },
    /** Failures of a load that was ended go unheard. */
    async run(load: (signal: AbortSignal) => Promise<void>, onFailure: (error: unknown) => void): Promise<void> {
      running?.abort()
      const own = (running = new AbortController())
      try {
        await load(own.signal)
      } catch (error) {
        if (!own.signal.aborted) onFailure(error)
      } finally {
        if (running === own) running = null
      }
    },
  }
}

/** The threads of one agent. They are read for as long as somebody follows them. */
export function createThreadsStore(source: ThreadsSource): ThreadsStore {
  const store = createSnapshotStore<ThreadsState>({
    page: source.remembered,
    isArchivedOpen: false,
    archived: null,
    isLoadingMore: false,
    isLoadingArchived: false,
    moving: new Set(),
    failures: new Map(),
    error: null,
  })
  const lanes = { refresh: createLane(), more: createLane(), archived: createLane() }
  let lastPage: AgentThreadsPage | null = null
  let localCount = 0
  /** Moves with every change of the archived list, so that an older answer does not undo it. */
  let archivedVersion = 0
  let stay = new AbortController()
  let nextPage = Promise.withResolvers<AgentThreadsPage>()

  function change(update: Partial<ThreadsState>): void {
    const before = store.getSnapshot()
    const next = { ...before, ...update }
    if (next.page) next.page = reuseRows(before.page, next.page)
    if (next.archived) next.archived = reuseRows(before.archived, next.archived)
    if (next.archived !== before.archived) archivedVersion++
    const isSame = (Object.keys(next) as (keyof ThreadsState)[]).every((name) => next[name] === before[name])
    if (isSame) return
    store.set(next)
    if (next.page && next.page !== before.page) source.remember(next.page)
  }
  const failWith = (fallback: string) => (error: unknown) => change({ error: errorText(error, fallback) })

  const readUpTo = async (count: (first: AgentThreadsPage) => number, signal: AbortSignal, archived?: 'only') => {
    const read = (localCursor?: string) => source.read({ localCursor, signal, ...(archived && { archived }) })
    const first = await read()
    const page = await loadLocalThreadsUpTo(first, count(first), read, signal)
    signal.throwIfAborted()
    return page
  }

  const refresh = () =>
    lanes.refresh.run(async (signal) => {
      const known = lastPage
      const fresh = await readUpTo((first) => (known && sameLocalScope(known, first) ? localCount : 0), signal)
      const { archived: shownArchive, isArchivedOpen } = store.getSnapshot()
      const version = archivedVersion
      // Its first page may have failed.
      const isArchiveWanted = shownArchive !== null || (isArchivedOpen && !lanes.archived.isRunning())
      const archive = isArchiveWanted && (await readUpTo(() => shownArchive?.local_threads.length ?? 0, signal, 'only'))
      lastPage = fresh
      localCount = fresh.local_threads.length
      const { page, isArchivedOpen: isStillOpen } = store.getSnapshot()
      change({
        page: mergeRefreshedThreads(page && { ...page, local_threads: [] }, fresh),
        ...(archive && isStillOpen && version === archivedVersion && { archived: archive }),
        error: null,
      })
      nextPage.resolve(store.getSnapshot().page!)
      nextPage = Promise.withResolvers()
    }, failWith('Threads could not be loaded.'))

  /** After a thread has moved: what is shown stays, and gets the new counts. */
  const reread = () =>
    lanes.refresh.run(async (signal) => {
      const fresh = await source.read({ signal })
      signal.throwIfAborted()
      change({ page: mergeRefreshedThreads(store.getSnapshot().page, fresh), error: null })
      localCount = store.getSnapshot().page!.local_threads.length
    }, failWith('Threads could not be refreshed.'))

  async function loadMore(): Promise<void> {
    const cursor = store.getSnapshot().page?.local_next_cursor
    if (!cursor || lanes.more.isRunning()) return
    const isRefreshCut = lanes.refresh.isRunning()
    lanes.refresh.stop()
    change({ isLoadingMore: true })
    await lanes.more.run(async (signal) => {
      const next = await source.read({ localCursor: cursor, signal })
      signal.throwIfAborted()
      const { page } = store.getSnapshot()
      const isContinued = page !== null && sameLocalScope(page, next)
      const added = isContinued ? next : await source.read({ signal })
      signal.throwIfAborted()
      const merged = mergeLocalThreadsPage(store.getSnapshot().page, added)
      lastPage = merged
      localCount = merged.local_threads.length
      change({ page: merged, error: null })
    }, failWith('Local threads could not be loaded.'))
    if (lanes.more.isRunning()) return
    change({ isLoadingMore: false })
    if (isRefreshCut && !stay.signal.aborted && !lanes.refresh.isRunning()) await refresh()
  }

  async function loadArchived(cursor?: string): Promise<void> {
    if (lanes.archived.isRunning()) return
    change({ isLoadingArchived: true })
    await lanes.archived.run(async (signal) => {
      const next = await source.read({ localCursor: cursor, archived: 'only', signal })
      signal.throwIfAborted()
      change({ archived: cursor ? mergeLocalThreadsPage(store.getSnapshot().archived, next) : next, error: null })
    }, failWith('Archived threads could not be loaded.'))
    if (!lanes.archived.isRunning()) change({ isLoadingArchived: false })
  }

  const without = (id: string) => {
    const moving = new Set(store.getSnapshot().moving)
    moving.delete(id)
    return moving
  }

  async function move(thread: LocalThread): Promise<void> {
    const { moving, failures } = store.getSnapshot()
    const { id, archived: isArchived } = thread
    if (moving.has(id) || !thread.can_archive) return
    const { signal } = stay
    const otherFailures = new Map(failures)
    otherFailures.delete(id)
    change({ moving: new Set([...moving, id]), failures: otherFailures })
    try {
      await source.move(thread, !isArchived, signal)
    } catch (error) {
      if (signal.aborted) return change({ moving: without(id) })
      const text = errorText(error, 'The computer could not update this thread.')
      const failure = { text, wasArchived: isArchived }
      return change({ moving: without(id), failures: new Map([...store.getSnapshot().failures, [id, failure]]) })
    }
    // What is being read was perhaps answered before the thread moved, and would bring it back.
    for (const lane of Object.values(lanes)) lane.stop()
    const { page, archived } = store.getSnapshot()
    const others = archived?.local_threads.filter((one) => !isSameLocalThread(one, thread)) ?? []
    change({
      moving: without(id),
      page: page && withoutLocalThread(page, thread),
      archived: archived && {
        ...archived,
        local_threads: isArchived ? others : [{ ...thread, archived: true }, ...others],
      },
    })
    if (signal.aborted) return
    // A list that had not come yet was given up above.
    if (store.getSnapshot().isArchivedOpen && !archived) void loadArchived()
    await reread()
  }

  let followers = 0
  let stopPolling: (() => void) | null = null
  function start(): void {
    if (stopPolling) return
    stay = new AbortController()
    const tick = async () => {
      if (!lanes.more.isRunning() && !lanes.refresh.isRunning()) await refresh()
    }
    stopPolling = pollWhileVisible(tick, () => threadRefreshInterval(lastPage))
  }
  function stopIfUnused(): void {
    if (followers > 0) return
    stopPolling?.()
    stopPolling = null
    stay.abort()
    for (const lane of Object.values(lanes)) lane.stop()
  }

  return {
    getSnapshot: store.getSnapshot,
    subscribe(listener) {
      const unsubscribe = store.subscribe(listener)
      followers++
      start()
      return () => {
        unsubscribe()
        followers--
        // Whoever takes over in the same turn keeps it going.
        queueMicrotask(stopIfUnused)
      }
    },
    reload() {
      change({ error: null })
      void refresh()
      return nextPage.promise
    },
    loadMore: () => void loadMore(),
    loadMoreArchived() {
      const cursor = store.getSnapshot().archived?.local_next_cursor
      if (cursor) void loadArchived(cursor)
    },
    setArchivedOpen(isArchivedOpen) {
      if (isArchivedOpen === store.getSnapshot().isArchivedOpen) return
      change({ isArchivedOpen })
      if (isArchivedOpen) return void loadArchived()
      lanes.archived.stop()
      change({ archived: null, isLoadingArchived: false })
    },
    move: (thread) => void move(thread),
  }
}
