import { applySnapshot } from './apply-snapshot.ts'
import { isActiveStatus, isTerminalStatus } from './runs.ts'
import { collectMessages, type ConversationState, recentMessages, reconcile, startRun } from './state.ts'
import type { AgentEvent, AgentEventOf } from './types.ts'

/** `grown`: a text that is already shown became longer, which can wait a moment. */
export type EventEffect = 'ignored' | 'changed' | 'grown'

type Handlers = {
  readonly [Kind in AgentEvent['type']]: (state: ConversationState, event: AgentEventOf<Kind>) => EventEffect
}

/** Events that a past conversation has no use for. */
const liveOnly: ReadonlySet<AgentEvent['type']> = new Set([
  'browser',
  'agent_browser',
  'ui_action',
  'device',
  'image_generation',
  'reasoning',
  'question',
  'workflow_draft',
])

function without<T extends object, Name extends keyof T>(event: T, ...names: readonly Name[]): Omit<T, Name> {
  const rest = { ...event }
  for (const name of names) delete rest[name]
  return rest
}

const handlers: Handlers = {
  snapshot(state, event) {
    applySnapshot(state, without(event, 'type'))
    return 'changed'
  },

  browser(state, { id, url }) {
    if (state.browser?.id === id) return 'ignored'
    state.browser = { id, url, target: 'local' }
    return 'changed'
  },

  agent_browser(state, { id }) {
    if (state.browser?.id === id) return 'ignored'
    state.browser = { id, target: 'agent' }
    return 'changed'
  },

  ui_action(state, { id, action }) {
    if (state.uiAction?.id === id) return 'ignored'
    state.uiAction = { id, action }
    return 'changed'
  },

  device(state, { activity }) {
    if (state.runs.isFinished(activity.run_id) || !state.activities.device(activity)) return 'ignored'
    if (activity.status === 'running') startRun(state, activity.run_id)
    return 'changed'
  },

  image_generation(state, event) {
    if (state.runs.isFinished(event.run_id) || !state.activities.image(event)) return 'ignored'
    if (event.generating) startRun(state, event.run_id)
    return 'changed'
  },

  reasoning(state, event) {
    if (state.runs.isFinished(event.run_id)) return 'ignored'
    startRun(state, event.run_id)
    state.activities.reason(event)
    return 'changed'
  },

  question(state, { pending_question }) {
    state.record = { ...state.record, pending_question }
    return 'changed'
  },

  workflow_draft(state, event) {
    if (state.runs.isFinished(event.run_id)) return 'ignored'
    startRun(state, event.run_id)
    state.activities.draft(event)
    return 'changed'
  },

  delta(state, event) {
    const { runs, replies, ids, activities, record } = state
    if (runs.isFinished(event.run_id)) return 'ignored'
    startRun(state, event.run_id)
    const isShown = replies.of(event.run_id) !== undefined
    const reply = replies.extend(event, record.messages)
    if (!reply) return 'ignored'
    activities.endReasoning(event.run_id)
    ids.markRevealed(reply.id)
    replies.reconcile(record.messages)
    return isShown ? 'grown' : 'changed'
  },

  message(state, event) {
    const { ids, history, record } = state
    const { message } = event
    const runId = event.run_id ?? message.run_id
    // Nothing is searched for the first message of a run: that would go through the whole history.
    const followed =
      runId && ids.isKnownRun(runId) ? history.messages().findLast((other) => ids.runOf(other) === runId) : null
    collectMessages(state, [message])
    if (message.role === 'assistant') ids.markRevealed(message.id)
    if (runId) ids.recordRun(message.id, runId)
    history.append(message, followed?.id)
    const recent = recentMessages(state, record)
    const messages = recent.some(({ id }) => id === message.id) ? recent : [...recent, message]
    state.record = { ...record, messages }
    state.replies.bind(messages)
    reconcile(state)
    return 'changed'
  },

  run(state, event) {
    const run = without(event, 'type', 'conversation_id')
    const isActive = isActiveStatus(run.status)
    if (isActive && state.runs.isFinished(run.run_id)) return 'ignored'
    state.runs.report(run)
    if (isActive) state.isIdle = false
    state.record = { ...state.record, run, has_active_run: isActive }
    if (isTerminalStatus(run.status)) {
      state.activities.endRun(run.run_id)
      reconcile(state)
    }
    return 'changed'
  },

  error(state, { message, code }) {
    state.error = message
    if (state.connection === 'updating') state.connection = 'reconnecting'
    if (code === 'unauthorized') {
      state.record = { ...state.record, can_send: false, can_queue_input: false }
      state.activities.clear()
    }
    return 'changed'
  },
}

export function applyEvent(state: ConversationState, event: AgentEvent): EventEffect {
  const isElsewhere = event.conversation_id !== undefined && event.conversation_id !== state.record.conversation_id
  if (isElsewhere || (state.isHistorical && liveOnly.has(event.type))) return 'ignored'
  return (handlers[event.type] as (state: ConversationState, event: AgentEvent) => EventEffect)(state, event)
}
