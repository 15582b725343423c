import { errorText } from '#shared/api-error.ts'
import { pause } from '#shared/clock.ts'
import type { DeviceControlOperation } from '#ui/api/records.ts'
import type { LocalThreadDraft, LocalThreadIntent } from '../cache/types.ts'

/** Work for a coding thread on somebody's computer, which that computer carries out in its own time. */
interface ControlOperation extends DeviceControlOperation {
  readonly action?: string
  readonly end?: {
    readonly status: string
    readonly can_dismiss?: boolean
    readonly operation_id?: string
  } | null
  readonly result?: {
    readonly ok: boolean
    readonly action?: string
    readonly data?: { readonly status?: string | null } | null
  } | null
  readonly result_expired?: boolean | null
}

const readIntervalMs = 500
const maxReads = 60

const endActions: readonly unknown[] = ['threads.end', 'claude.threads.end']
const releaseActions: readonly unknown[] = ['threads.release', 'claude.threads.release']
const releasedStatuses: readonly unknown[] = ['closed', 'notLoaded', 'notSubscribed', 'unsubscribed']

export function isControlOperationPending({ state, end }: ControlOperation): boolean {
  return state === 'queued' || state === 'claimed' || (state === 'completed' && end?.status === 'cleanup_pending')
}

export function canDismissControlOperation({ end }: ControlOperation): boolean {
  return end?.can_dismiss === true
}

export function isThreadEnded({ id, state, action, end }: ControlOperation): boolean {
  return state === 'completed' && endActions.includes(action) && end?.operation_id === id && end.status === 'ended'
}

export function isThreadReleased({ state, action, result, result_expired: isExpired }: ControlOperation): boolean {
  return (
    state === 'completed' &&
    !isExpired &&
    releaseActions.includes(action) &&
    result?.ok === true &&
    result.action === action &&
    releasedStatuses.includes(result.data?.status)
  )
}

export function localControlErrorText(error: unknown): string {
  return errorText(error, 'Local agent control is unavailable. Try again.')
}

export interface ControlOperationApi<Input> {
  create(input: Input, signal: AbortSignal): Promise<DeviceControlOperation>
  read(operation: DeviceControlOperation, signal: AbortSignal): Promise<DeviceControlOperation>
}

/** Follows an operation for about half a minute. What it gives may still be pending: the computer may be off. */
export async function pollControlOperation<Input>(
  input: Input,
  api: ControlOperationApi<Input>,
  signal: AbortSignal,
  onState: (operation: DeviceControlOperation) => void,
  wait: (signal: AbortSignal) => Promise<void> = (until) => pause(readIntervalMs, until),
): Promise<DeviceControlOperation> {
  signal.throwIfAborted()
  let operation = await api.create(input, signal)
  onState(operation)
  for (let reads = 0; reads < maxReads && isControlOperationPending(operation); reads++) {
    await wait(signal)
    signal.throwIfAborted()
    operation = await api.read(operation, signal)
    onState(operation)
  }
  return operation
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
