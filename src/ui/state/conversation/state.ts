import { systemClock } from '#shared/clock.ts'
import type { ConversationMessage } from '#shared/records/message.ts'
import { type Activities, createActivities } from './activities.ts'
import { createHistoryWindows, type HistoryWindows } from './history-windows.ts'
import { type OptimisticInputs, reconcileInputs } from './inputs.ts'
import { answerText } from './messages.ts'
import { createReplies, type Replies } from './replies.ts'
import { createRowIds, type RowIds } from './row-ids.ts'
import { createRuns, isActiveStatus, type Runs } from './runs.ts'
import type {
  BrowserRequest,
  ConnectionState,
  ConversationClientOptions,
  ConversationRecord,
  RunResult,
  UiAction,
} from './types.ts'

/** Everything one conversation client knows. */
export interface ConversationState {
  readonly isHistorical: boolean
  readonly history: HistoryWindows
  readonly ids: RowIds
  readonly runs: Runs
  readonly inputs: OptimisticInputs
  readonly replies: Replies
  readonly activities: Activities
  /** The latest page, with what has come since. */
  record: ConversationRecord
  connection: ConnectionState
  error: string | null
  warning: string | null
  browser: BrowserRequest | null
  uiAction: UiAction | null
  /** The input that is being submitted. */
  submission: string | null
  /** The last snapshot showed nothing active, and nothing active has come since. */
  isIdle: boolean
  hasReconnected: boolean
}

/** Notes which runs the messages belong to. */
export function collectMessages(state: ConversationState, messages: readonly ConversationMessage[]): void {
  for (const { id, run_id } of messages) if (run_id) state.ids.recordRun(id, run_id)
}

export function startRun(state: ConversationState, runId: string): void {
  state.runs.start(runId)
  state.isIdle = false
}

/** Lets the service's messages take over the rows of what only this client had. */
export function reconcile(state: ConversationState): void {
  state.record = reconcileInputs(state.inputs, state.record, state.ids)
  state.replies.reconcile(state.record.messages)
}

/** The same for messages that are not of the latest page. */
export function reconcileWith(
  { inputs, record, ids, replies }: ConversationState,
  messages: readonly ConversationMessage[],
): void {
  const older = new Set(messages.map(({ id }) => id))
  for (const [key, input] of inputs) {
    // Written with the latest page in view, it is none of these, even if one says the same.
    const isNewer = record.messages.some(({ id }) => input.baseline.has(id))
    if (isNewer) inputs.set(key, { ...input, baseline: input.baseline.union(older) })
  }
  reconcileInputs(inputs, { ...record, messages }, ids)
  replies.bind(messages)
  replies.reconcile(messages)
}

/** The loaded messages from the first one of the latest page on, so also those that came after that page was read. */
export function recentMessages(
  { history }: ConversationState,
  page: ConversationRecord,
): readonly ConversationMessage[] {
  const firstId = page.messages[0]?.id
  const messages = history.messages()
  return messages.slice(Math.max(0, firstId === undefined ? 0 : messages.findLastIndex(({ id }) => id === firstId)))
}

export function hasActivity(record: ConversationRecord): boolean {
  return (
    record.has_active_run ||
    (record.active_run_ids?.length ?? 0) > 0 ||
    (record.pending_inputs?.some(({ delivery }) => delivery !== 'waiting') ?? false)
  )
}

/** How a run ended, with the answer as far as it is known here. */
export function runResult({ runs, replies, history, ids }: ConversationState, runId: string): RunResult | null {
  const result = runs.result(runId)
  if (!result) return null
  const answers = history.messages().filter((message) => message.role === 'assistant' && ids.runOf(message) === runId)
  const text = replies.of(runId)?.text || answerText(answers) || result.text || ''
  return { run_id: runId, status: result.status, error: result.error ?? null, text }
}

export function createConversationState(
  record: ConversationRecord,
  { runtime = systemClock, accepted, acceptedAt, historical = false }: ConversationClientOptions,
): ConversationState {
  const history = createHistoryWindows(record)
  const ids = createRowIds((messageId) => history.find(messageId) !== undefined)
  const runs = createRuns(runtime)
  const state: ConversationState = {
    isHistorical: historical,
    history,
    ids,
    runs,
    inputs: new Map(),
    replies: createReplies(ids, runs),
    activities: createActivities(runs),
    record,
    connection: 'connecting',
    error: null,
    warning: null,
    browser: null,
    uiAction: null,
    submission: null,
    isIdle: false,
    hasReconnected: false,
  }
  collectMessages(state, record.messages)
  if (record.run) runs.report(record.run)
  for (const runId of record.active_run_ids ?? []) runs.start(runId)
  if (accepted && isActiveStatus(accepted.status)) runs.start(accepted.run_id, acceptedAt ?? runtime.now())
  reconcile(state)
  return state
}
