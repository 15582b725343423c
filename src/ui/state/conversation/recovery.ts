import type { ConversationState } from './state.ts'
import type { ConversationRecord } from './types.ts'

function replyUnderWay({ record, runs, replies }: ConversationState): ConversationRecord['in_flight_run'] {
  const { in_flight_run: inFlight } = record
  if (!inFlight || runs.isFinished(inFlight.run_id)) return null
  const reply = replies.of(inFlight.run_id)
  if (reply) return { run_id: reply.runId, text: reply.text }
  // A text that does not stream any more has become a message.
  return inFlight.text ? null : inFlight
}

/** The latest page as the service would send it now: what was under way when it was read may be over. */
export function recentRecord(state: ConversationState): ConversationRecord {
  const { record, runs } = state
  return {
    ...record,
    ...(record.in_flight_run && { in_flight_run: replyUnderWay(state) }),
    ...(record.active_run_ids && { active_run_ids: record.active_run_ids.filter((id) => !runs.isFinished(id)) }),
  }
}
