import { BasicIndex, type Collection, createCollection, type UpdateMutationFn } from '@tanstack/db'
import { QueryObserver } from '@tanstack/query-core'
import type { Reader } from '#shared/readers.ts'
import type { CacheContext } from './context.ts'
import { byId, changesBetween, storedChange, type SyncRun, writeRows } from './sync-run.ts'
import type { Row } from './rows.ts'
import type { CachePersistence, ServerCollection } from './types.ts'

export interface ServerRowsOptions<T extends Row> {
  readonly id: string
  readonly queryKey: readonly unknown[]
  load(): Promise<readonly T[]>
  /** The schema of the stored rows, and their check. Without it, they live in memory only. */
  readonly stored?: { readonly version: number; readonly read: Reader<T> }
  readonly refetchInterval?: number
  /** Infinite for what never changes: once stored, the service is not asked again. */
  readonly staleTime?: number
  readonly onUpdate?: UpdateMutationFn<T, string>
}

export interface ServerRows<T extends Row> {
  readonly collection: Collection<T, string, ServerCollection<T>['utils']>
  /** As last known, also while nobody reads the collection. */
  rows(): readonly T[]
  /** Starts the collection and gives what was stored once it shows. */
  restored(): Promise<readonly T[]>
  /** Takes in what the service answered to a change. */
  write(change: (rows: readonly T[]) => readonly T[]): void
  /** Reads the service again; fails when that fails. */
  refetch(): Promise<void>
  /** Empties the collection, here and on disk, and ends it. */
  forget(): Promise<void>
}

/** The copy on disk. It is only a copy, so a failed write is made good by the next one. */
function createStoredRows<T extends Row>(
  persistence: CachePersistence,
  id: string,
  { version, read }: NonNullable<ServerRowsOptions<T>['stored']>,
) {
  // Undefined while it is not known what the file holds: the next save then replaces everything.
  let known: ReadonlyMap<string, T> | undefined
  return {
    async load(): Promise<readonly T[]> {
      const found = await persistence.load(id, version, 'sync-present')
      const rows = found.map((row) => read(row)).filter((row) => row !== undefined)
      // The next save sweeps out what was refused.
      if (rows.length === found.length) known ??= byId(rows)
      return rows
    },
    save(rows: ReadonlyMap<string, T>): void {
      const changes = changesBetween(known ?? new Map(), rows)
      const replace = !known
      known = rows
      if (!replace && changes.size === 0) return
      persistence.write(id, version, { ...storedChange(changes), replace }).catch(() => {
        known = undefined
      })
    },
    async forget(): Promise<void> {
      known = undefined
      await persistence.write(id, version, { replace: true })
    },
  }
}

/**
 * Rows that mirror the service. The stored ones show at once, while the service is asked. They are read again at an
 * interval while somebody reads the collection.
 */
export function createServerRows<T extends Row>(
  { queryClient, persistence, isDisposed, onDispose }: CacheContext,
  { id, queryKey, load, stored: storage, refetchInterval, staleTime, onUpdate }: ServerRowsOptions<T>,
): ServerRows<T> {
  const stored = persistence && storage && createStoredRows<T>(persistence, id, storage)
  const exactly = { queryKey, exact: true } as const
  let run: SyncRun<T> | undefined
  let shown: ReadonlyMap<string, T> = new Map()
  let restored: Promise<void> | undefined
  let reported: unknown
  let hasFailed = false
  let writes = 0

  const rows = () => queryClient.getQueryData<readonly T[]>(queryKey) ?? []

  function show(next: ReadonlyMap<string, T>): void {
    writeRows(run!, changesBetween(shown, next))
    shown = next
  }

  /** Brings the collection to the state of its query. */
  function publish(): void {
    const state = queryClient.getQueryState<readonly T[]>(queryKey)
    if (!run || !state) return
    if (state.data) {
      const next = byId(state.data)
      show(next)
      stored?.save(next)
      // After a failed first load only a new run can become ready.
      if (hasFailed) return void collection.reload().catch(() => undefined)
      run.markReady()
    }
    if (state.fetchStatus !== 'idle' || state.error === reported) return
    const previous = reported
    reported = state.error
    if (!collection.isReady()) {
      hasFailed = true
      return run.fail(state.error)
    }
    if (state.error) run.reportError(state.error)
    run.reportHealthy(previous)
  }

  async function restore(): Promise<void> {
    if (!stored || queryClient.getQueryData(queryKey)) return
    // Rows that cannot be read come from the service.
    const found = await stored.load().catch(() => [])
    if (found.length === 0 || queryClient.getQueryData(queryKey)) return
    queryClient.setQueryData(queryKey, found, { updatedAt: 0 })
    publish()
  }

  async function queryFn(): Promise<readonly T[]> {
    if (staleTime === Infinity) {
      await restored
      if (rows().length > 0) return rows()
    }
    try {
      for (;;) {
        const before = writes
        const answer = await load()
        // An answer from before a change must not undo it.
        if (before === writes) return answer
      }
    } catch (error) {
      // Stored rows come first: with them, a failure is no reason to show nothing.
      await restored
      throw error
    }
  }

  const collection = createCollection<T, string, ServerCollection<T>['utils']>({
    id,
    getKey: (row) => row.id,
    gcTime: 0,
    autoIndex: 'eager',
    defaultIndexType: BasicIndex,
    ...(onUpdate && { onUpdate }),
    sync: {
      rowUpdateMode: 'full',
      sync(parameters) {
        if (isDisposed()) return parameters.markReady()
        run = parameters
        shown = new Map()
        reported = null
        hasFailed = false
        restored = restore()
        const observer = new QueryObserver(queryClient, {
          queryKey,
          queryFn,
          ...(refetchInterval !== undefined && { refetchInterval }),
          ...(staleTime !== undefined && { staleTime }),
        })
        const follow = () => {
          const isWanted = collection.subscriberCount > 0 || !(hasFailed || collection.isReady())
          // The news themselves may have begun a new run, which has an observer of its own.
          if (!isWanted || run !== parameters) return observer.destroy()
          // The first news come while it subscribes, and must not make it subscribe once more.
          if (observer.hasListeners()) return
          observer.subscribe(() => {
            publish()
            follow()
          })
          publish()
          follow()
        }
        let unsubscribe: (() => void) | undefined
        // Whoever opens the page sees the stored rows sooner when the service's answer does not come in between.
        void restored.then(() => {
          if (run !== parameters) return
          unsubscribe = collection.on('subscribers:change', follow)
          follow()
        })
        return () => {
          unsubscribe?.()
          observer.destroy()
          if (run === parameters) run = undefined
        }
      },
    },
    utils: {
      async refetch({ throwOnError = false } = {}) {
        if (isDisposed()) return
        collection.startSyncImmediate()
        try {
          // Also when nobody has asked for these rows before.
          const options = queryClient.defaultQueryOptions({ queryKey, queryFn })
          const query = queryClient.getQueryCache().build(queryClient, options)
          await query.fetch(options, { cancelRefetch: true })
        } catch (error) {
          if (throwOnError) throw error
        } finally {
          publish()
        }
      },
      get isFetching() {
        return queryClient.isFetching(exactly) > 0
      },
      async writeDelete(key) {
        write((before) => before.filter((row) => row.id !== key))
      },
    },
  })
  onDispose(() => collection.cleanup({ dependents: true }))

  function write(change: (rows: readonly T[]) => readonly T[]): void {
    writes++
    // Whoever looks at the collection sees the change, also when it was not read before.
    if (!isDisposed()) collection.startSyncImmediate()
    queryClient.setQueryData(queryKey, change(rows()))
    publish()
  }

  return {
    collection,
    rows,
    async restored() {
      collection.startSyncImmediate()
      await restored
      return rows()
    },
    write,
    async refetch() {
      await collection.utils.refetch({ throwOnError: true })
    },
    async forget() {
      if (run) show(new Map())
      run = undefined
      queryClient.removeQueries(exactly)
      await Promise.all([collection.cleanup({ dependents: true }), stored?.forget()])
    },
  }
}

/** Replaces the row of the same id, or adds it. */
export const withRow =
  <T extends Row>(row: T) =>
  (rows: readonly T[]): readonly T[] =>
    rows.some(({ id }) => id === row.id) ? rows.map((old) => (old.id === row.id ? row : old)) : [...rows, row]
