import { errorText } from '#shared/api-error.ts'
import { createSnapshotStore, type ReadableStore } from '#shared/snapshot-store.ts'

export interface UsageState<Usage = unknown> {
  readonly open: boolean
  readonly pending: boolean
  readonly data: Usage | null
  readonly error: string | null
}

export interface UsageStore<Usage = unknown> extends ReadableStore<UsageState<Usage>> {
  /** Opens the panel and loads; earlier data stays shown meanwhile. */
  refresh(): Promise<void>
  close(): void
  dispose(): void
}

/** The usage of a conversation, loaded when the person asks for it. */
export function createUsageStore<Usage>(load: (signal: AbortSignal) => Promise<Usage>): UsageStore<Usage> {
  const initial: UsageState<Usage> = { open: false, pending: false, data: null, error: null }
  const store = createSnapshotStore(initial)
  const subscriptions = new Set<() => void>()
  let running: AbortController | null = null

  const cancel = (): void => {
    running?.abort()
    running = null
  }

  return {
    getSnapshot: store.getSnapshot,
    subscribe(listener) {
      const unsubscribe = store.subscribe(listener)
      subscriptions.add(unsubscribe)
      return () => {
        subscriptions.delete(unsubscribe)
        unsubscribe()
      }
    },
    async refresh() {
      cancel()
      const { signal } = (running = new AbortController())
      store.set({ ...store.getSnapshot(), open: true, pending: true, error: null })
      let result: Partial<UsageState<Usage>>
      try {
        result = { data: await load(signal) }
      } catch (error) {
        result = { error: errorText(error, 'Usage could not be loaded. Try again.') }
      }
      if (!signal.aborted) store.set({ ...store.getSnapshot(), ...result, pending: false })
    },
    close() {
      cancel()
      store.set(initial)
    },
    dispose() {
      cancel()
      for (const unsubscribe of subscriptions) unsubscribe()
      subscriptions.clear()
    },
  }
}
