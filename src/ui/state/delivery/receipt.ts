import { BrannekDeliveryStopped } from '#shared/api-error.ts'
import { isObject } from '#shared/checks.ts'
import type { CommandReceipt, DeliveryReceipt, PendingInput, RunReceipt } from './types.ts'

const isFilledText = (value: unknown): value is string => typeof value === 'string' && value !== ''

/** The service's answer to an input, once it is certain that it answers this input. */
export function readReceipt(answer: unknown, input: PendingInput, knownRunId: string | null): DeliveryReceipt {
  const isOurs =
    isObject(answer) &&
    answer.conversation_id === input.conversationId &&
    isFilledText(answer.status) &&
    (knownRunId === null || answer.run_id === undefined || answer.run_id === knownRunId)
  if (!isOurs) throw new Error('Message receipt does not match this conversation and input.')
  if (answer.run_id === undefined) {
    const { status, aborted, aborted_run_ids: abortedRuns } = answer
    const isCommand =
      status === 'completed' &&
      typeof aborted === 'boolean' &&
      Array.isArray(abortedRuns) &&
      abortedRuns.every((id) => typeof id === 'string')
    if (!isCommand) throw new Error('Command receipt could not be confirmed.')
    return answer as unknown as CommandReceipt
  }
  if (!isFilledText(answer.run_id)) throw new Error('Message receipt could not be confirmed.')
  if (answer.delivery_status === 'rejected') {
    const message = isFilledText(answer.error)
      ? answer.error
      : 'Delivery stopped. Check this conversation before sending again.'
    throw new BrannekDeliveryStopped(message, isFilledText(answer.code) ? answer.code : undefined)
  }
  return answer as unknown as RunReceipt
}
