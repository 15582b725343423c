import { keepIfSame } from './lists.ts'
import { isActiveStatus } from './runs.ts'
import type { ConversationState } from './state.ts'
import type { ConversationControlView, ConversationRecord, ConversationView, PresentedMessage } from './types.ts'

export function canSend({ isHistorical, record }: ConversationState): boolean {
  return !isHistorical && (record.can_queue_input ?? record.can_send)
}

function isActive({ isHistorical, submission, inputs, runs, record, replies }: ConversationState): boolean {
  if (isHistorical) return false
  return (
    (submission !== null && !inputs.get(submission)?.isWaiting) ||
    runs.startedLive().length > 0 ||
    record.has_active_run ||
    (record.run != null && isActiveStatus(record.run.status) && runs.isLive(record.run.run_id)) ||
    (record.pending_inputs ?? []).some(
      ({ delivery, run_id }) => delivery !== 'waiting' && (run_id === undefined || runs.isLive(run_id)),
    ) ||
    [...replies.all()].some(({ runId }) => runs.isLive(runId))
  )
}

const none: readonly never[] = []

/** The latest record with everything that is loaded; the same object until one of them changes. */
function createFullRecord({ history }: ConversationState): (record: ConversationRecord) => ConversationRecord {
  let source: ConversationRecord | null = null
  let full: ConversationRecord | null = null
  return (record) => {
    const messages = history.messages()
    const older_cursor = history.cursor()
    if (!full || source !== record || full.messages !== messages || full.older_cursor !== older_cursor) {
      source = record
      full = { ...record, messages, older_cursor }
    }
    return full
  }
}

export interface Views {
  readonly view: ConversationView
  readonly control: ConversationControlView
}

/** Makes what the screens read. A view that says the same as before keeps its identity. */
export function createViews(
  state: ConversationState,
): (messages: readonly PresentedMessage[], isInGrace: boolean) => Views {
  const fullRecord = createFullRecord(state)
  let last: Views | null = null
  return (messages, isInGrace) => {
    const { activities, isHistorical } = state
    const shared = {
      conversation: fullRecord(state.record),
      canSend: canSend(state),
      submitting: state.submission !== null,
      active: isActive(state),
      connection: isInGrace ? 'connected' : state.connection,
      error: state.error ?? state.warning,
      browser: state.browser,
      uiAction: state.uiAction,
      reasoning: isHistorical ? null : activities.reasoning,
      workflowDraft: isHistorical ? null : activities.workflowDraft,
    } as const
    last = {
      view: keepIfSame(last?.view, {
        ...shared,
        messages,
        deviceActivities: isHistorical ? none : activities.deviceActivities,
        imageGenerations: isHistorical ? none : activities.imageGenerations,
      }),
      control: keepIfSame(last?.control, { ...shared, messageCount: messages.length }),
    }
    return last
  }
}
