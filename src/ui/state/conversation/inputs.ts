import type { ConversationMessage } from '#shared/records/message.ts'
import { type OptimisticAttachments, optimisticAttachmentFields } from '../delivery/input-attachments.ts'
import type { PendingInput } from '../delivery/types.ts'
import type { RowIds } from './row-ids.ts'
import type { ConversationRecord, PresentedMessage } from './types.ts'

/** An input that is shown before the service's own message of it is there. */
export interface OptimisticInput {
  readonly operation: PendingInput
  readonly rowId: string
  readonly baseline: ReadonlySet<string>
  /** Its text as the service's copy is recognised by it. */
  readonly comparable: string
  readonly attachments: OptimisticAttachments
  readonly isWaiting: boolean
  /** It was sent before this client was there. */
  readonly isRestored?: boolean
  readonly runId?: string
}

export type OptimisticInputs = Map<string, OptimisticInput>

const comparableText = (text: string): string => text.normalize('NFC').trim()

export const inputRowId = (key: string): string => `optimistic:${key}`

export function createOptimisticInput(operation: PendingInput): OptimisticInput {
  return {
    operation,
    rowId: inputRowId(operation.key),
    baseline: new Set(operation.baseline),
    comparable: comparableText(operation.text),
    attachments: optimisticAttachmentFields(operation.attachments ?? []),
    isWaiting: false,
  }
}

export function inputRow({ operation, rowId, attachments, isWaiting, runId }: OptimisticInput): PresentedMessage {
  return {
    id: rowId,
    role: 'user',
    text: operation.text,
    files: attachments.files,
    localImages: attachments.localImages,
    sending: runId === undefined,
    ...(runId !== undefined && { run_id: runId }),
    ...(isWaiting && { delivery: 'waiting' }),
  }
}

function isMessageOf(input: OptimisticInput, message: ConversationMessage, ids: RowIds): boolean {
  if (input.baseline.has(message.id)) return false
  const runId = ids.runOf(message)
  if (runId !== undefined && input.runId !== undefined) return runId === input.runId
  const row = ids.given(message.id)
  return row === undefined ? comparableText(message.text) === input.comparable : row === input.rowId
}

/** Finds the service's messages of the person's inputs, which take over their rows. */
export function reconcileInputs(inputs: OptimisticInputs, record: ConversationRecord, ids: RowIds): ConversationRecord {
  const held = record.pending_inputs ?? []
  const sent = record.messages.filter(({ role }) => role === 'user')
  const known = [...sent, ...held.filter(({ role }) => role === 'user')]

  for (const [key, input] of inputs) {
    const message = known.find((candidate) => isMessageOf(input, candidate, ids))
    if (!message) continue
    const runId = ids.runOf(message)
    ids.give(message.id, input.rowId)
    const rowRun = runId ?? input.runId
    if (rowRun !== undefined) ids.setOfRun(rowRun, input.rowId)
    if (message.delivery === 'waiting') inputs.set(key, { ...input, isWaiting: true })
    // Without a receipt yet, only the text speaks for this message, so the input stays behind it until one comes.
    else if (runId === undefined || runId === input.runId) inputs.delete(key)
  }

  for (const { id, run_id } of held) {
    if (run_id && ids.ofRun(run_id) === undefined) ids.setOfRun(run_id, ids.rowOf(id))
  }
  for (const message of known) {
    const runId = ids.runOf(message)
    const row = ids.ofRun(runId)
    // A held message may have named the row of its run itself, and would then lose the input that it belongs to.
    if (row !== undefined && row !== message.id) ids.give(message.id, row)
  }
  const sentRuns = new Set(sent.map(ids.runOf))
  const remaining = held.filter(({ run_id }) => run_id === undefined || !sentRuns.has(run_id))
  return remaining.length === held.length ? record : { ...record, pending_inputs: remaining }
}
