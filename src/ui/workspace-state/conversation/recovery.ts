import type { ConversationState } from './state.ts'
import { runResult } from './state.ts'
import type { ConversationRecovery } from './types.ts'

/** What a later client needs to go on with the answers that are streaming. */
export function recoverySnapshot(state: ConversationState): ConversationRecovery {
  const { record, replies, runs, activities } = state
  return {
    conversationId: record.conversation_id,
    replies: [...replies.all()].map(({ runId, id, messageId, text, baseline }) => ({
      runId,
      id,
      messageId,
      text,
      baseline: [...baseline],
      active: runs.isLive(runId),
      interrupted: runs.isInterrupted(runId),
      sequence: replies.sequenceOf(runId),
      terminal: runs.isFinished(runId) ? runResult(state, runId) : null,
    })),
    deviceActivities: activities.deviceActivities,
  }
}
