export interface ReadableStore<T> {
  /** The same value until the next change. */
  getSnapshot(): T
  /** Returns the function that ends the subscription. */
  subscribe(listener: () => void): () => void
}

export interface SnapshotStore<T> extends ReadableStore<T> {
  set(next: T): void
}

export function createSnapshotStore<T>(initial: T): SnapshotStore<T> {
  let snapshot = initial
  const listeners = new Set<() => void>()
  return {
    getSnapshot: () => snapshot,
    subscribe(listener) {
      // A wrapper of its own, so that one function may subscribe twice.
      const entry = () => listener()
      listeners.add(entry)
      return () => void listeners.delete(entry)
    },
    set(next) {
      if (Object.is(next, snapshot)) return
      snapshot = next
      for (const listener of [...listeners]) if (listeners.has(listener)) listener()
    },
  }
}
