import type { JsonObject } from '#shared/checks.ts'
import type { ApiClient } from '#ui/state/api/api-client.ts'
import { isReceipt, type MessageReceipt } from './message-draft.ts'

export type RelayOperations = Pick<ReturnType<ApiClient['relay']['message']>, 'create' | 'read'>

interface SentRecord {
  readonly intent: object
  readonly receipt: MessageReceipt | null
}

/**
 * Sends what the record intends, or looks what became of it, and gives the record with its new receipt. `save` is asked
 * before anything is sent: after a lost answer the same request can be repeated under its key.
 */
export async function runRelayOperation<Sent extends SentRecord>(
  record: Sent,
  operations: RelayOperations,
  save: (record: Sent) => void,
  signal: AbortSignal,
): Promise<Sent> {
  signal.throwIfAborted()
  save(record)
  const { id, state } = record.receipt
    ? await operations.read({ operationId: record.receipt.id, signal })
    : await operations.create({ body: record.intent as JsonObject, signal })
  signal.throwIfAborted()
  const receipt = { id, state }
  if (!isReceipt(receipt)) throw new Error('The service gave an unknown receipt. Check delivery again.')
  const confirmed = { ...record, receipt }
  save(confirmed)
  return confirmed
}
