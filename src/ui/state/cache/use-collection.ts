import { useCallback, useMemo, useSyncExternalStore } from 'react'
import { followRows } from './follow-rows.ts'
import type { RosterRow, Row } from './rows.ts'
import type { RowCollection, WorkspaceCache } from './types.ts'

type Maybe<T> = T | null | undefined

const noRows: readonly never[] = []
const noSubscription = () => undefined

/** Subscribing also starts a collection that nobody has read yet. */
function useSubscribe<T extends Row>(collection: Maybe<RowCollection<T>>) {
  return useCallback(
    (onChange: () => void) => {
      if (!collection) return noSubscription
      const stopRows = followRows(collection, onChange)
      const stopHealth = collection.on('health:change', onChange)
      return () => {
        stopRows()
        stopHealth()
      }
    },
    [collection],
  )
}

/** The row, live; undefined while there is none. */
export function useRow<T extends Row>(collection: Maybe<RowCollection<T>>, id: Maybe<string>): T | undefined {
  return useSyncExternalStore(useSubscribe(collection), () => (id ? collection?.get(id) : undefined))
}

/** All rows, live and in the order of the collection. The same list until one of them changes. */
export function useRows<T extends Row>(collection: Maybe<RowCollection<T>>): readonly T[] {
  const subscribeRows = useSubscribe(collection)
  const [subscribe, read] = useMemo(() => {
    let rows: readonly T[] = noRows
    // Reading a long collection takes a while, and a screen asks several times for each change.
    let isStale = true
    const follow = (onChange: () => void) => {
      isStale = true
      return subscribeRows(() => {
        isStale = true
        onChange()
      })
    }
    const current = () => {
      if (!isStale) return rows
      isStale = false
      const next = collection?.toArray ?? noRows
      if (next.length !== rows.length || next.some((row, index) => row !== rows[index])) rows = next
      return rows
    }
    return [follow, current] as const
  }, [collection, subscribeRows])
  return useSyncExternalStore(subscribe, read)
}

export function useRoster(cache: Maybe<WorkspaceCache>): readonly RosterRow[] {
  return useRows(cache?.roster)
}

/** `failed`: there is nothing to show. Rows that could not be refreshed are still `ready`. */
export function useLoadState(collection: Maybe<RowCollection<Row>>): 'loading' | 'ready' | 'failed' {
  return useSyncExternalStore(useSubscribe(collection), () => {
    if (collection?.isReady()) return 'ready'
    return collection?.health.error ? 'failed' : 'loading'
  })
}

/** True also while older rows are shown. */
export function useHasReadFailed(collection: Maybe<RowCollection<Row>>): boolean {
  return useSyncExternalStore(useSubscribe(collection), () =>
    Boolean(collection?.health.error ?? collection?.health.failureReason),
  )
}
