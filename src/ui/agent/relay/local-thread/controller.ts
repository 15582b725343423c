import { dequal } from 'dequal/lite'
import { isApiStatus } from '#shared/api-error.ts'
import type { JsonObject } from '#shared/checks.ts'
import { createSnapshotStore, type ReadableStore } from '#shared/snapshot-store.ts'
import { pollWhileVisible } from '#ui/base/common/poll-while-visible.ts'
import type { LocalThreadDetail, LocalThreadHistory } from '#ui/state/api/local-thread-records.ts'
import type { LocalThreadDraftStore } from '#ui/state/cache/types.ts'
import { type ControlOperation, localControlErrorText } from '#ui/state/delivery/control-operation.ts'
import { pollControlOperation } from '#ui/state/delivery/poll-control-operation.ts'
import { LocalThreadReadError, readLocalThreadResult } from '#ui/state/delivery/local-thread-result.ts'
import { createRequests, type LocalThreadApi, type LocalThreadRequests, type RequestsState } from './requests.ts'
import type { SavedReleaseStore } from './saved-release.ts'
import { checkThreadsReadResult, mergeNewestPage, mergeOlderPage } from './transcript-merge.ts'

export interface LocalThreadState extends RequestsState {
  /** Null before the first answer. */
  readonly thread: LocalThreadDetail | null
  readonly history: LocalThreadHistory | null
  /** Until the first read has ended. */
  readonly isLoading: boolean
  readonly isReadingOlder: boolean
  readonly error: string | null
}

export interface LocalThreadController
  extends ReadableStore<LocalThreadState>, Omit<LocalThreadRequests, 'restore' | 'resume' | 'stop'> {
  readonly draft: LocalThreadDraftStore
  refresh(): void
  readOlder(): void
}

const refreshMs = 5000
const messagesPerPage = 10

/** Nobody may go on reading what is not theirs any more. */
const isHistoryLost = (error: unknown) =>
  error instanceof LocalThreadReadError || [401, 403, 404].some((status) => isApiStatus(error, status))

/** Reads and steers one coding agent's thread on a person's computer, for as long as somebody shows it. */
export function createLocalThreadController(
  api: LocalThreadApi,
  draft: LocalThreadDraftStore,
  releases: SavedReleaseStore,
): LocalThreadController {
  const store = createSnapshotStore<LocalThreadState>({
    thread: null,
    history: null,
    isLoading: true,
    isReadingOlder: false,
    error: null,
    isRestored: false,
    releaseError: null,
    refusedKey: null,
  })
  const change = (update: Partial<LocalThreadState>) => {
    const before = store.getSnapshot()
    const next = { ...before, ...update }
    if (!dequal(before, next)) store.set(next)
  }
  let stay = new AbortController()

  async function readPage(thread: LocalThreadDetail, cursor: string | null, signal: AbortSignal) {
    const body = {
      key: crypto.randomUUID(),
      action: 'threads.read',
      arguments: { limit: messagesPerPage, ...(cursor !== null && { cursor }) } as JsonObject,
    }
    const operation: ControlOperation = await pollControlOperation(
      body,
      {
        create: (input, until) => api.create({ body: input, signal: until }),
        read: ({ id }, until) => api.read({ operationId: id, signal: until }),
      },
      signal,
      // It may take a while until the computer is back, and nobody should wait without knowing why.
      ({ state, delivery }: ControlOperation) => {
        if (state === 'queued' && delivery) change({ error: delivery.message })
      },
    )
    return checkThreadsReadResult(readLocalThreadResult({ provider: thread.provider, ...operation }), thread.provider)
  }

  function failRead(error: unknown, signal: AbortSignal): void {
    if (!signal.aborted) change({ error: localControlErrorText(error), ...(isHistoryLost(error) && { history: null }) })
  }

  let isDetailOld = true
  let running: Promise<void> | null = null

  async function readOnce(signal: AbortSignal): Promise<void> {
    let isShowing = false
    try {
      let { thread } = store.getSnapshot()
      const isFirst = thread === null
      if (!thread || isDetailOld) {
        isShowing = true
        isDetailOld = false
        thread = await api.show({ signal })
        signal.throwIfAborted()
        isShowing = false
        change({ thread })
        if (isFirst) requests.resume()
      }
      const page = await readPage(thread, null, signal)
      signal.throwIfAborted()
      change({ history: mergeNewestPage(store.getSnapshot().history, page), error: null })
    } catch (error) {
      if (isShowing) isDetailOld = true
      failRead(error, signal)
    }
    if (!signal.aborted) change({ isLoading: false })
  }

  /** One read at a time. Whoever needs the detail anew gets another one after it. */
  function refresh(withDetail: boolean): Promise<void> {
    if (withDetail) isDetailOld = true
    if (running) return running
    const { signal } = stay
    const current = (async () => {
      do await readOnce(signal)
      while (isDetailOld && !signal.aborted && store.getSnapshot().error === null)
    })().finally(() => {
      if (running === current) running = null
    })
    running = current
    return current
  }

  async function readOlder(): Promise<void> {
    const { thread, history, isReadingOlder } = store.getSnapshot()
    const cursor = history?.next_cursor
    if (!thread || !cursor || isReadingOlder) return
    const { signal } = stay
    change({ isReadingOlder: true })
    try {
      const page = await readPage(thread, cursor, signal)
      signal.throwIfAborted()
      change({ history: mergeOlderPage(store.getSnapshot().history, page, cursor), error: null })
    } catch (error) {
      failRead(error, signal)
    }
    if (!signal.aborted) change({ isReadingOlder: false })
  }

  const requests = createRequests({
    api,
    draft,
    releases,
    getState: store.getSnapshot,
    change,
    confirmed: () => refresh(true),
  })

  let followers = 0
  let stopPolling: (() => void) | null = null
  function stopIfUnused(): void {
    if (followers > 0) return
    stopPolling?.()
    stopPolling = null
    stay.abort()
    running = null
    requests.stop()
  }

  return {
    draft,
    getSnapshot: store.getSnapshot,
    subscribe(listener) {
      const unsubscribe = store.subscribe(listener)
      followers++
      if (!stopPolling) {
        stay = new AbortController()
        isDetailOld = true
        requests.restore()
        stopPolling = pollWhileVisible(() => refresh(false), refreshMs)
      }
      return () => {
        unsubscribe()
        followers--
        // Whoever takes over in the same turn keeps it going.
        queueMicrotask(stopIfUnused)
      }
    },
    refresh: () => void refresh(true),
    readOlder: () => void readOlder(),
    write: requests.write,
    check: requests.check,
    dismiss: requests.dismiss,
    updateText: requests.updateText,
  }
}
