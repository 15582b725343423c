import { useEffect, useState, useSyncExternalStore } from 'react'
import { errorText, type FieldErrors, isAccessLost, isRefusal, TavApiError } from '#shared/api-error.ts'
import { createSnapshotStore, type ReadableStore } from '#shared/snapshot-store.ts'

export interface RecordState<T> {
  readonly data: T | null
  readonly loading: boolean
  /** A change is being saved. */
  readonly pending: boolean
  readonly error: string | null
  /** What the service said of the fields of a change that it refused. */
  readonly fieldErrors: FieldErrors | null
}

/** Gets what is shown so far, so that a further page can be joined to it. */
export type ReadRecord<T> = (signal: AbortSignal, shown: T | null) => Promise<T>

export interface RecordControl<T> extends ReadableStore<RecordState<T>> {
  /**
   * Only the latest read counts. Refused while a change is being saved. After a quiet one, which the person did not ask
   * for, it still says why their last change failed.
   */
  load(read?: ReadRecord<T>, options?: { readonly quiet?: boolean }): Promise<boolean>
  /**
   * One change at a time. `write` gives the record as it is afterwards, and ends by itself also after `close`. A change
   * that was not answered may have counted: the record is read again before this gives false.
   */
  save(write: (current: T) => Promise<T>, failure?: string): Promise<boolean>
  replace(data: T | null): void
  /** The person begins something else. */
  forgetError(): void
  /** Nothing that is under way shows any more. */
  close(): void
}

/**
 * One record of the service that a view reads and changes. What is typed into its forms does not belong here. It
 * `readsAgain` after a change that was not answered, unless receipts tell what became of that.
 */
export function createRecordControl<T>(
  read: ReadRecord<T>,
  loadFailure: string,
  { readsAgain = true } = {},
): RecordControl<T> {
  const store = createSnapshotStore<RecordState<T>>({
    data: null,
    loading: false,
    pending: false,
    error: null,
    fieldErrors: null,
  })
  const set = (change: Partial<RecordState<T>>) => store.set({ ...store.getSnapshot(), ...change })
  let reading = new AbortController()
  /** The change whose answer is awaited. */
  let awaited: symbol | null = null
  /** The errors tell of a change, and not of a read. */
  let hasSaveFailed = false
  const forgetError = () => {
    hasSaveFailed = false
    set({ error: null, fieldErrors: null })
  }

  const control: RecordControl<T> = {
    getSnapshot: store.getSnapshot,
    subscribe: store.subscribe,
    replace: (data) => set({ data }),
    forgetError,

    async load(readNow = read, { quiet = false } = {}) {
      if (store.getSnapshot().pending) return false
      reading.abort()
      const { signal } = (reading = new AbortController())
      if (!quiet || !hasSaveFailed) forgetError()
      set({ loading: true })
      try {
        const data = await readNow(signal, store.getSnapshot().data)
        if (signal.aborted) return false
        set({ data, loading: false })
        return true
      } catch (error) {
        if (signal.aborted) return false
        const isLost = isAccessLost(error)
        if (isLost) forgetError()
        set({
          loading: false,
          ...(!hasSaveFailed && { error: errorText(error, loadFailure) }),
          ...(isLost && { data: null }),
        })
        return false
      }
    },

    async save(write, failure = 'Could not save. Refresh and try again.') {
      const { data, pending } = store.getSnapshot()
      if (data === null || pending) return false
      reading.abort()
      const change = (awaited = Symbol('change'))
      forgetError()
      set({ pending: true, loading: false })
      try {
        const saved = await write(data)
        if (awaited !== change) return false
        set({ data: saved, pending: false })
        return true
      } catch (error) {
        if (awaited !== change) return false
        const fieldErrors = error instanceof TavApiError ? error.errors : null
        hasSaveFailed = true
        set({ pending: false, error: errorText(error, failure), fieldErrors })
        if (readsAgain && !isRefusal(error)) await control.load(undefined, { quiet: true })
        return false
      }
    },

    close() {
      reading.abort()
      awaited = null
      set({ loading: false, pending: false })
    },
  }
  return control
}

/** A record that is read when the view opens. `read` and `loadFailure` are those of the first render. */
export function useRecordControl<T>(
  read: ReadRecord<T>,
  loadFailure: string,
): RecordState<T> & { readonly control: RecordControl<T> } {
  const [control] = useState(() => createRecordControl(read, loadFailure))
  useEffect(() => {
    void control.load()
    return control.close
  }, [control])
  return { ...useSyncExternalStore(control.subscribe, control.getSnapshot), control }
}
