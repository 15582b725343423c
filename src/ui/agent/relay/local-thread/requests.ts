import { isRefusal } from '#shared/api-error.ts'
import type { JsonObject } from '#shared/checks.ts'
import type { ApiClient } from '#ui/state/api/api-client.ts'
import type { LocalThreadDetail } from '#ui/state/api/local-thread-records.ts'
import { hasOpenControlIntent } from '#ui/state/cache/local-thread-draft.ts'
import type { LocalThreadDraft, LocalThreadIntent } from '#ui/state/cache/rows.ts'
import type { LocalThreadDraftStore } from '#ui/state/cache/types.ts'
import {
  canDismissControlOperation,
  isThreadEnded,
  localControlErrorText,
} from '#ui/state/delivery/control-operation.ts'
import { readLocalThreadResult } from '#ui/state/delivery/local-thread-result.ts'
import { observationStopped, sendControlIntent } from '#ui/state/local-agents/send-control-intent.ts'
import { releaseActionOf, type SavedReleaseStore } from './saved-release.ts'

export type LocalThreadApi = Pick<ReturnType<ApiClient['localThread']>, 'show' | 'create' | 'read'>

export interface RequestsState {
  /** Whether a release of an earlier page, if there is one, is known. */
  readonly isRestored: boolean
  readonly releaseError: string | null
  /** The request that the service has refused: nothing of it is under way. */
  readonly refusedKey: string | null
}

export interface LocalThreadRequests {
  /** True when it was confirmed, false when it failed, undefined when it was not begun. */
  write(action: LocalThreadAction, given?: JsonObject): Promise<boolean | undefined>
  /** Looks again at the same request. Nothing is sent twice. */
  check(): Promise<boolean | undefined>
  /** Checks what was under way when the person left. */
  resume(): void
  dismiss(): void
  updateText(text: string): void
  restore(): void
  stop(): void
}

const permissions = {
  'turns.start': 'can_send',
  'turns.interrupt': 'can_interrupt',
  'threads.rename': 'can_send',
  'threads.end': 'can_end',
  'threads.release': 'can_send',
} as const satisfies Record<string, keyof LocalThreadDetail>

export type LocalThreadAction = keyof typeof permissions

type ReleaseAction = 'threads.release' | 'threads.end'
const isRelease = (action: string | undefined): action is ReleaseAction =>
  action === 'threads.release' || action === 'threads.end'

/** Nothing else may be sent meanwhile. */
export const isUnresolved = (draft: LocalThreadDraft, { isRestored, releaseError }: RequestsState): boolean =>
  hasOpenControlIntent(draft) || !isRestored || releaseError !== null

/** An end can only be forgotten when it is over, or never began. */
export function canDismissReceipt({ intent, receipt }: LocalThreadDraft, { refusedKey }: RequestsState): boolean {
  if (intent?.action !== 'threads.end') return true
  return receipt ? canDismissControlOperation(receipt) : refusedKey === intent.key
}

interface RequestsOptions {
  readonly api: LocalThreadApi
  readonly draft: LocalThreadDraftStore
  readonly releases: SavedReleaseStore
  readonly getState: () => RequestsState & { readonly thread: LocalThreadDetail | null }
  readonly change: (update: Partial<RequestsState>) => void
  /** Something has changed on the computer. */
  readonly confirmed: () => Promise<void>
}

/** What the person asks of a thread. Each request is stored before it is sent, and goes by one key for good. */
export function createRequests({
  api,
  draft,
  releases,
  getState,
  change,
  confirmed,
}: RequestsOptions): LocalThreadRequests {
  let stay = new AbortController()
  let isRunning = false
  /** The release that is saved, and the operation that it became. */
  let known: { readonly key: string; readonly operationId: string | null } | null = null

  const current = () => draft.getSnapshot().draft

  function restore(): void {
    stay = new AbortController()
    try {
      const saved = releases.read()
      known = saved && { key: saved.key, operationId: saved.operationId }
      const { intent } = current()
      if (saved && !(intent?.key === saved.key && intent.action === releaseActionOf(saved))) {
        const action = releaseActionOf(saved)
        const name = action === 'threads.end' ? 'session End' : 'release'
        draft.update((value) => ({
          ...value,
          intent: { key: saved.key, action, arguments: {} },
          receipt: null,
          busy: false,
          error: `A ${name} request is saved. Check it before starting another operation.`,
        }))
      }
      change({ isRestored: true, releaseError: null })
    } catch (error) {
      change({ isRestored: false, releaseError: localControlErrorText(error) })
    }
  }

  /** False when it could not be forgotten. */
  function clearRelease(intent: LocalThreadIntent | null): boolean {
    if (!isRelease(intent?.action)) return true
    try {
      releases.clear(intent!.key)
      known = null
      return true
    } catch (error) {
      change({ releaseError: localControlErrorText(error) })
      return false
    }
  }

  async function run(intent: LocalThreadIntent): Promise<boolean | undefined> {
    const { thread } = getState()
    if (!thread || isRunning || stay.signal.aborted) return undefined
    isRunning = true
    const { key, action } = intent
    const isConfirmed = await sendControlIntent({
      ...{ draft, intent, signal: stay.signal },
      operationId: known?.key === key ? known.operationId : null,
      api: {
        read: api.read,
        async create(call) {
          try {
            return await api.create(call)
          } catch (error) {
            // An answer that came too late says nothing.
            if (isRefusal(error)) change({ refusedKey: key })
            throw error
          }
        },
      },
      reported(_, operationId) {
        if (!isRelease(action)) return
        releases.save({ key, operationId, ...(action === 'threads.end' && { action }) })
        known = { key, operationId }
      },
      finish(operation) {
        if (!isThreadEnded(operation)) readLocalThreadResult({ provider: thread.provider, ...operation })
      },
    })
    isRunning = false
    if (!isConfirmed) return false
    // The next request need not wait until this one can be seen. Only a new name should stand there at once.
    const seen = confirmed()
    if (action === 'threads.rename') await seen
    return true
  }

  async function check(): Promise<boolean | undefined> {
    const { isRestored, releaseError } = getState()
    if (!isRestored || releaseError !== null) {
      restore()
      return undefined
    }
    const { intent, busy } = current()
    return intent && !busy ? run(intent) : undefined
  }

  return {
    restore,
    stop: () => stay.abort(),
    check,

    resume() {
      const value = current()
      const wasLeft = value.error === null || value.error === observationStopped
      if (wasLeft && hasOpenControlIntent(value) && !isRelease(value.intent?.action)) void check()
    },

    async write(action, given = {}) {
      const state = getState()
      const value = current()
      if (!state.thread?.[permissions[action]] || isRunning || value.busy || isUnresolved(value, state))
        return undefined
      if (!clearRelease(value.intent)) return undefined
      return run({ key: crypto.randomUUID(), action, arguments: given })
    },

    dismiss() {
      const value = current()
      if (isRunning || !canDismissReceipt(value, getState()) || !clearRelease(value.intent)) return
      draft.update((before) => ({ ...before, intent: null, receipt: null, error: null, busy: false }))
    },

    updateText: (text) => draft.update((value) => ({ ...value, text })),
  }
}
