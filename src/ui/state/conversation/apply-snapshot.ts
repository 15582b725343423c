import { collectMessages, type ConversationState, hasActivity, recentMessages, reconcile, startRun } from './state.ts'
import { latestMessageTime } from './messages.ts'
import { isActiveStatus, silentRunMs } from './runs.ts'
import type { ConversationRecord } from './types.ts'

/** After a reconnect, what was missed appears gradually, as if it had streamed. */
function revealMissed({ history, ids }: ConversationState, { messages }: ConversationRecord): void {
  const lastKnown = messages.findLastIndex(({ id }) => history.find(id) !== undefined)
  if (lastKnown < 0) return
  for (const { id, role } of messages.slice(lastKnown + 1)) if (role === 'assistant') ids.markRevealed(id)
}

function recoverReply(state: ConversationState, { in_flight_run: inFlight, messages }: ConversationRecord): void {
  if (!inFlight || state.runs.isFinished(inFlight.run_id)) return
  const text = inFlight.text ?? ''
  if (text !== '') state.activities.endReasoning(inFlight.run_id)
  const reply = state.replies.recover(inFlight.run_id, text, state.record.messages, messages)
  if (reply && state.hasReconnected) state.ids.markRevealed(reply.id)
  state.runs.start(inFlight.run_id)
}

function replaceActivities(state: ConversationState, record: ConversationRecord): void {
  const { activities, runs } = state
  if (record.device_activities) activities.replaceDevices(record.device_activities)
  if (record.image_generations) {
    const running = record.image_generations.filter(({ generating, run_id }) => generating && !runs.isFinished(run_id))
    activities.replaceImages(running)
    for (const { run_id } of running) startRun(state, run_id)
  } else if (state.isIdle) activities.replaceImages([])
}

/** A page read before a run ended must not revive it. */
function withKnownOutcome({ runs }: ConversationState, record: ConversationRecord): ConversationRecord {
  const { run, active_run_ids: activeRuns = [] } = record
  if (!run || !isActiveStatus(run.status) || !runs.isFinished(run.run_id)) return record
  const stillActive = activeRuns.filter((runId) => !runs.isFinished(runId))
  return {
    ...record,
    run: runs.result(run.run_id),
    has_active_run: stillActive.length > 0,
    ...(record.active_run_ids && { active_run_ids: stillActive }),
  }
}

/**
 * A run that ended while nobody listened, with another one after it, is not reported again. Its answer tells, or that
 * the conversation has long gone on without it.
 */
function leaveEndedRuns({ runs, ids }: ConversationState, record: ConversationRecord): void {
  const { active_run_ids: activeRuns, run, in_flight_run: inFlight, messages } = record
  if (!activeRuns) return
  const listed = new Set([...activeRuns, run?.run_id, inFlight?.run_id])
  for (const runId of runs.startedLive()) {
    if (listed.has(runId)) continue
    const ofRun = messages.filter((message) => ids.runOf(message) === runId)
    const isOver =
      ofRun.length > 0
        ? ofRun.some(({ role }) => role === 'assistant')
        : (latestMessageTime(messages) ?? 0) - runs.startedAt(runId)! >= silentRunMs
    if (isOver) runs.interrupt(runId)
  }
}

/** Takes in the latest page of the conversation. `arrivals` as the history counted them when a read began. */
export function applySnapshot(state: ConversationState, received: ConversationRecord, arrivals?: number): void {
  const { history, runs, replies } = state
  const snapshot = withKnownOutcome(state, received)
  if (state.hasReconnected) revealMissed(state, snapshot)
  history.snapshot(snapshot, arrivals)
  collectMessages(state, snapshot.messages)
  const messages = recentMessages(state, snapshot)
  state.record = { ...snapshot, messages, thread: snapshot.thread ?? state.record.thread }
  for (const runId of snapshot.active_run_ids ?? []) runs.start(runId)
  replies.bind(messages)
  state.isIdle = !hasActivity(snapshot) && !snapshot.in_flight_run && !isActiveStatus(snapshot.run?.status)
  if (snapshot.run) runs.report(snapshot.run)
  leaveEndedRuns(state, snapshot)
  reconcile(state)
  recoverReply(state, snapshot)
  replaceActivities(state, snapshot)
  state.error = null
  state.connection = 'connected'
}
