import { createSnapshotStore, type ReadableStore } from '#shared/snapshot-store.ts'

export interface Reading<T extends object> extends ReadableStore<T> {
  /** Gives what changes the snapshot until a newer reading begins or the view is closed. True while it does. */
  begin(): (change: Partial<T>) => boolean
  close(): void
}

/** What a view reads again and again: an older answer never takes the place of a newer one. */
export function createReading<T extends object>(initial: T): Reading<T> {
  const { getSnapshot, subscribe, set } = createSnapshotStore(initial)
  let current = 0
  return {
    getSnapshot,
    subscribe,
    begin() {
      const ours = ++current
      return (change) => {
        if (ours !== current) return false
        set({ ...getSnapshot(), ...change })
        return true
      }
    },
    close() {
      current++
    },
  }
}
