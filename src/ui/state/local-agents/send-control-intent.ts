import type { DeviceControlOperation } from '../api/records.ts'
import { applyControlReceipt, beginControlIntent } from '../cache/local-thread-draft.ts'
import type { LocalThreadDraft, LocalThreadIntent } from '../cache/rows.ts'
import type { LocalThreadDraftStore } from '../cache/types.ts'
import { localControlErrorText } from '../delivery/control-operation.ts'
import { pollControlOperation } from '../delivery/poll-control-operation.ts'

/** Of a request whose thread was left before there was an answer. */
export const observationStopped = 'Observation stopped. Check this receipt before sending again.'

export interface ControlIntentWork {
  readonly draft: LocalThreadDraftStore
  readonly intent: LocalThreadIntent
  readonly signal: AbortSignal
  readonly api: {
    create(call: { readonly body: LocalThreadIntent; readonly signal: AbortSignal }): Promise<DeviceControlOperation>
    read(call: { readonly operationId: string; readonly signal: AbortSignal }): Promise<DeviceControlOperation>
  }
  /** What the request became, where that is known from elsewhere than the draft. */
  readonly operationId?: string | null
  /** Told before anything is sent, and of each receipt. What it throws ends the work. */
  reported?(receipt: DeviceControlOperation | null, operationId: string | null): void
  /** Throws what speaks against a success. */
  finish(operation: DeviceControlOperation): void | Promise<void>
}

/**
 * Sends what the draft keeps, or looks again at what became of it: a request is on the disk before it goes out, and an
 * operation that is known is only read. Gives false when it failed, and the draft says why.
 */
export async function sendControlIntent(work: ControlIntentWork): Promise<boolean> {
  const { draft, intent, signal, api, reported, finish } = work
  const { key } = intent
  const updateOwn = (update: Partial<LocalThreadDraft>) =>
    draft.update((value) => (value.intent?.key === key ? { ...value, ...update } : value))
  draft.update((value) => beginControlIntent(value, intent))
  try {
    await draft.flush()
    const operationId = work.operationId ?? draft.getSnapshot().draft.receipt?.id ?? null
    reported?.(null, operationId)
    const operation = await pollControlOperation(
      intent,
      {
        create: (body, until) =>
          operationId === null ? api.create({ body, signal: until }) : api.read({ operationId, signal: until }),
        read: ({ id }, until) => api.read({ operationId: id, signal: until }),
      },
      signal,
      (receipt) => {
        reported?.(receipt, receipt.id)
        updateOwn({ receipt })
      },
    )
    await finish(operation)
    draft.update((value) => applyControlReceipt(value, key, operation))
    return true
  } catch (error) {
    updateOwn({ busy: false, error: signal.aborted ? observationStopped : localControlErrorText(error) })
    return false
  }
}
