import { createSnapshotStore } from '#shared/snapshot-store.ts'
import type { DeviceControlOperation } from '#ui/api/records.ts'
import type { LocalThreadDraft, LocalThreadDraftStore } from './types.ts'

export const emptyLocalThreadDraft: LocalThreadDraft = {
  text: '',
  intent: null,
  receipt: null,
  error: null,
  busy: false,
}

const saveError = 'The request could not be saved. Reopen Quillmar before sending more work.'

/**
 * The draft of one local thread. Its saves reach the disk in order, and one that fails stops all later ones: work must
 * not be sent to a computer when its request cannot be found again.
 */
export function createLocalThreadDraftStore(
  initial: LocalThreadDraft | null | undefined,
  save: (draft: LocalThreadDraft) => Promise<void>,
): LocalThreadDraftStore {
  const store = createSnapshotStore<ReturnType<LocalThreadDraftStore['getSnapshot']>>({
    draft: { ...(initial ?? emptyLocalThreadDraft), busy: false },
    error: null,
  })
  let saved: Promise<void> = Promise.resolve()
  let isClosed = false

  const assertOpen = () => {
    if (isClosed) throw new Error('This signed-in cache is closed.')
  }

  return {
    getSnapshot: store.getSnapshot,
    subscribe: store.subscribe,
    update(change) {
      if (isClosed) return
      const draft = change(store.getSnapshot().draft)
      saved = saved.then(() => save({ ...draft, busy: false }))
      saved.catch(() => {
        if (!isClosed) store.set({ ...store.getSnapshot(), error: saveError })
      })
      store.set({ ...store.getSnapshot(), draft })
    },
    async flush() {
      assertOpen()
      await saved
      assertOpen()
    },
    async close() {
      isClosed = true
      await saved.catch(() => undefined)
    },
  }
}

/** A thread on somebody's computer could not be read. */
export class LocalThreadReadError extends Error {
  override readonly name = 'LocalThreadReadError'
}

export interface LocalThreadResult {
  readonly ok: boolean
  readonly error?: string | null
  readonly [member: string]: unknown
}

interface LocalThreadOperation extends DeviceControlOperation {
  readonly action?: string
  readonly provider?: string
  readonly delivery?: { readonly message: string } | null
  readonly result?: LocalThreadResult | null
  readonly result_expired?: boolean | null
}

const readActions = new Set<string | undefined>(['threads.read', 'claude.threads.read'])

function unfinishedText({ state, provider }: LocalThreadOperation): string {
  const name = provider === 'claude' ? 'Claude' : 'Codex'
  if (state === 'queued' || state === 'claimed') {
    return 'Waiting for this computer. Keep qil control daemon running, then refresh.'
  }
  return state === 'uncertain'
    ? `${name} did not confirm this request. Inspect the thread before sending again.`
    : `This computer could not complete the request. Open ${name} and refresh.`
}

/** What a computer answered, or an error that says why there is no answer. */
export function readLocalThreadResult(operation: DeviceControlOperation): LocalThreadResult {
  const { action, state, delivery, result, result_expired } = operation as LocalThreadOperation
  if (result_expired) throw new Error('This cached result expired. Refresh the local thread to read it again.')
  if (result && !result.ok) {
    const text = result.error ?? ''
    throw readActions.has(action) ? new LocalThreadReadError(text) : new Error(text)
  }
  if ((state === 'queued' || state === 'expired') && delivery) throw new Error(delivery.message)
  if (state !== 'completed') throw new Error(unfinishedText(operation))
  if (!result) throw new Error('The computer did not return a result.')
  return result
}
