import type { Clock } from '#shared/clock.ts'
import { type DeliveryReceipt, isRunReceipt, type RunReceipt } from '../delivery/types.ts'
import { createOptimisticInput, inputRowId, type OptimisticInput } from './inputs.ts'
import { isActiveStatus } from './runs.ts'
import { type ConversationState, reconcile } from './state.ts'
import type { ConversationClient } from './types.ts'
import { canSend } from './view.ts'

type InputOperations = Pick<
  ConversationClient,
  'submitting' | 'waiting' | 'accepted' | 'rejected' | 'restoreDelivery' | 'correlateInput'
>

/** Takes in what a run receipt says of the run that answers the input. */
function reportReceipt(
  { runs, record }: ConversationState,
  receipt: RunReceipt,
  at?: number,
): ConversationState['record'] {
  const { run_id, status, error = null } = receipt
  const current = record.run
  const hasOtherRun = current != null && current.run_id !== run_id && isActiveStatus(current.status)
  if (!isActiveStatus(status)) {
    runs.settle({ run_id, status, error })
    return hasOtherRun ? record : { ...record, run: { run_id, status, error }, has_active_run: false }
  }
  runs.start(run_id, at)
  const isNews = !record.has_active_run && !isActiveStatus(current?.status) && !runs.isFinished(run_id)
  return isNews ? { ...record, run: { run_id, status: 'accepted' } } : record
}

/** The way of the person's inputs through the conversation. */
export function createInputOperations(state: ConversationState, clock: Clock, rebuild: () => void): InputOperations {
  const { inputs, ids } = state

  const update = (key: string | null, change: Partial<OptimisticInput>): void => {
    const input = key !== null && inputs.get(key)
    if (input) inputs.set(key, { ...input, ...change })
  }
  const bindRun = (key: string | null, runId: string): void => {
    if (key !== null) ids.setOfRun(runId, inputRowId(key))
    update(key, { runId })
  }
  const remove = (key: string | null): void => {
    if (key !== null) inputs.delete(key)
  }
  const finish = (): void => {
    reconcile(state)
    rebuild()
  }
  const isElsewhere = (receipt: DeliveryReceipt): boolean => receipt.conversation_id !== state.record.conversation_id

  return {
    submitting(input) {
      if (state.submission !== null || !canSend(state)) return null
      const admitted = {
        ...input,
        baseline: input.baseline ?? state.record.messages.map(({ id }) => id),
        startedAt: input.startedAt ?? clock.now(),
      }
      const isShown = inputs.has(input.key) || ids.isTaken(inputRowId(input.key))
      if (!isShown) inputs.set(input.key, createOptimisticInput(admitted))
      state.submission = input.key
      state.error = null
      state.warning = null
      finish()
      return admitted
    },
    waiting(receipt, givenKey) {
      const key = givenKey ?? state.submission
      if (receipt && isElsewhere(receipt)) return
      update(key, { isWaiting: true })
      if (receipt && isRunReceipt(receipt)) bindRun(key, receipt.run_id)
      finish()
    },
    accepted(receipt, at, givenKey) {
      const key = givenKey ?? state.submission
      if (isElsewhere(receipt) || (isRunReceipt(receipt) && receipt.delivery_status === 'waiting')) return
      if (key === state.submission) state.submission = null
      if (isRunReceipt(receipt)) {
        state.record = reportReceipt(state, receipt, at)
        bindRun(key, receipt.run_id)
        update(key, { isWaiting: false })
      } else {
        remove(key)
        state.warning = receipt.warning ?? null
      }
      finish()
    },
    rejected(final, givenKey) {
      const key = givenKey ?? state.submission
      if (final) remove(key)
      if (key === state.submission) state.submission = null
      finish()
    },
    restoreDelivery(input, receipt) {
      const isOurs = !state.isHistorical && input.conversationId === state.record.conversation_id
      if (!isOurs || inputs.has(input.key) || ids.isTaken(inputRowId(input.key))) return
      inputs.set(input.key, { ...createOptimisticInput(input), isWaiting: true, isRestored: true })
      if (receipt && isRunReceipt(receipt)) bindRun(input.key, receipt.run_id)
      finish()
    },
    correlateInput(key, record) {
      const runId = record.input_run_id
      if (!inputs.has(key) || record.conversation_id !== state.record.conversation_id || !runId) return false
      bindRun(key, runId)
      finish()
      return true
    },
  }
}
