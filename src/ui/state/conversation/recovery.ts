import type { ConversationState } from './state.ts'
import type { ConversationRecord } from './types.ts'

function replyUnderWay({ record, runs, replies }: ConversationState): ConversationRecord['in_flight_run'] {
  const { in_flight_run: inFlight } = record
  const known = inFlight && !runs.isFinished(inFlight.run_id) ? inFlight : null
  // It may have begun after the page was read.
  const runIds = known ? [known.run_id] : runs.startedLive()
  const reply = runIds.map(replies.of).findLast((found) => found !== undefined)
  if (reply) return { run_id: reply.runId, text: reply.text }
  // A text that does not stream any more has become a message.
  return known?.text ? null : known
}

/** The latest page as the service would send it now: what was under way when it was read may be over. */
export function recentRecord(state: ConversationState): ConversationRecord {
  const { record, runs } = state
  const inFlight = replyUnderWay(state)
  return {
    ...record,
    ...((record.in_flight_run || inFlight) && { in_flight_run: inFlight }),
    ...(record.active_run_ids && { active_run_ids: record.active_run_ids.filter((id) => !runs.isFinished(id)) }),
  }
}
