import { createSnapshotStore } from '#shared/snapshot-store.ts'
import type { DeviceControlOperation } from '../api/records.ts'
import { isControlOperationPending } from '../delivery/control-pending.ts'
import type { LocalThreadDraft, LocalThreadIntent } from './rows.ts'
import type { LocalThreadDraftStore } from './types.ts'

const emptyLocalThreadDraft: LocalThreadDraft = {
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

export function beginControlIntent(draft: LocalThreadDraft, intent: LocalThreadIntent): LocalThreadDraft {
  const receipt = draft.intent?.key === intent.key ? draft.receipt : null
  return { ...draft, intent, receipt, busy: true, error: null }
}

export function applyControlReceipt(
  draft: LocalThreadDraft,
  intentKey: string,
  operation: DeviceControlOperation,
): LocalThreadDraft {
  const { intent, text } = draft
  if (intent?.key !== intentKey) return draft
  const isSent =
    operation.state === 'completed' && intent.action === 'turns.start' && intent.arguments.text === draft.text
  return { ...draft, receipt: operation, busy: false, text: isSent ? '' : text }
}

/** While this holds, no other command may follow. */
export function hasOpenControlIntent({ intent, receipt, error }: LocalThreadDraft): boolean {
  if (!intent) return false
  return !receipt || error !== null || receipt.state === 'uncertain' || isControlOperationPending(receipt)
}
