import { systemClock } from '#shared/clock.ts'
import { createSnapshotStore } from '#shared/snapshot-store.ts'
import { applyEvent } from './apply-event.ts'
import { applySnapshot } from './apply-snapshot.ts'
import { createInputOperations } from './input-operations.ts'
import { keepIfSame } from './lists.ts'
import { createWorkflowProposalStore, type WorkflowProposalStore } from './proposal-store.ts'
import { recentRecord } from './recovery.ts'
import { revealMessages } from './reveal-messages.ts'
import { createRows } from './rows.ts'
import { silentRunMs } from './runs.ts'
import { collectMessages, createConversationState, reconcileWith, runResult } from './state.ts'
import { createTimer } from './timer.ts'
import type { ConversationClient, ConversationClientOptions, ConversationRecord, ConversationView } from './types.ts'
import { createViews } from './view.ts'

const reconnectGraceMs = 5000
const silentRunMessage = 'The agent stopped reporting this run. Its outcome is unknown; you can send another message.'

/** Keeps the live view of one conversation. */
export function createConversationClient(
  record: ConversationRecord,
  options: ConversationClientOptions = {},
): ConversationClient {
  const clock = options.runtime ?? systemClock
  const state = createConversationState(record, options)
  const arrangeRows = createRows(state)
  const makeViews = createViews(state)
  const reveal = revealMessages(options.revealClock ?? clock, publishRevealed, options.animateText ?? (() => false))
  const proposals = new Map<string, WorkflowProposalStore>()
  const graceTimer = createTimer(clock)
  const silenceTimer = createTimer(clock)
  const deltaTimer = createTimer(clock)
  let isDisposed = false
  let hadSnapshot = false
  /** The first record may be from the cache, and says nothing of what has happened since. */
  let isUpToDate = false

  let { rows } = arrangeRows()
  const first = makeViews(reveal.present(rows), false)
  const view = createSnapshotStore(first.view)
  let { control } = first
  const checkpoints = createSnapshotStore(0)

  function publishRevealed(messages: ConversationView['messages']): void {
    view.set({ ...view.getSnapshot(), messages })
  }

  function checkSilentRuns(): void {
    silenceTimer.stop()
    if (isDisposed || !isUpToDate || !state.isIdle || state.connection !== 'connected') return
    const { hasStalled, next } = state.runs.interruptOlderThan(silentRunMs)
    if (hasStalled) state.error = silentRunMessage
    if (next !== null) silenceTimer.start(next, rebuild)
  }

  function rebuild(): void {
    deltaTimer.stop()
    if (state.connection !== 'reconnecting') graceTimer.stop()
    checkSilentRuns()
    state.activities.dropEnded()
    const arranged = arrangeRows()
    rows = arranged.rows
    const wasActive = view.getSnapshot().active
    const next = makeViews(reveal.present(rows, arranged.changed), graceTimer.isRunning())
    control = next.control
    if (wasActive && !next.view.active) for (const proposal of proposals.values()) proposal.turnEnded()
    // A step of appearing text may have published the same view already.
    view.set(keepIfSame(view.getSnapshot(), next.view))
    checkpoints.set(checkpoints.getSnapshot() + 1)
  }

  rebuild()

  return {
    getSnapshot: view.getSnapshot,
    subscribe: view.subscribe,
    subscribeCheckpoints: checkpoints.subscribe,
    getControlSnapshot: () => control,
    getCanonicalMessages: () => rows,
    getRecentConversation: () => recentRecord(state),
    workflowProposal(api, organizationId, agentId, proposalId, isVisible = () => true) {
      const key = JSON.stringify([organizationId, agentId, proposalId])
      let proposal = proposals.get(key)
      if (!proposal) {
        proposal = createWorkflowProposalStore(api, { organizationId, agentId, proposalId }, clock, isVisible)
        if (isDisposed) proposal.pause()
        proposals.set(key, proposal)
      }
      return proposal
    },
    runResult: (runId) => runResult(state, runId),
    event(event) {
      if (event.type === 'snapshot' && event.conversation_id === state.record.conversation_id) {
        hadSnapshot = true
        isUpToDate = true
      }
      const effect = applyEvent(state, event)
      const waitMs = options.deltaPublishIntervalMs
      if (effect === 'ignored') return
      if (effect === 'changed' || waitMs === undefined) rebuild()
      else if (!isDisposed && !deltaTimer.isRunning()) deltaTimer.start(waitMs, rebuild)
    },
    isUpToDate: () => isUpToDate,
    arrivals: state.history.arrivals,
    snapshot(next, arrivals = 0) {
      if (next.conversation_id !== state.record.conversation_id) return
      isUpToDate ||= next !== record
      applySnapshot(state, next, arrivals)
      rebuild()
    },
    hasGap: state.history.hasGap,
    prependHistory(page, cursor) {
      const hadGap = state.history.hasGap()
      if (page.conversation_id !== state.record.conversation_id || !state.history.prepend(page, cursor)) return false
      collectMessages(state, page.messages)
      // What was under way before a long absence may be among them, also what the conversation began with. An agent that
      // could not be read has no cursor: nobody knows what was there already.
      const isFirst = record.older_cursor === null && state.inputs.values().some(({ baseline }) => baseline.size === 0)
      if (hadGap || isFirst) reconcileWith(state, page.messages)
      rebuild()
      return true
    },
    connection(next) {
      if (next === 'reconnecting' && state.connection === 'connected' && hadSnapshot && !isDisposed) {
        graceTimer.start(reconnectGraceMs, rebuild)
      }
      if (next === 'reconnecting' || next === 'updating') {
        state.hasReconnected = true
        state.history.streamBegins()
      }
      if (next !== 'connected') state.isIdle = false
      state.connection = next
      rebuild()
    },
    ...createInputOperations(state, clock, rebuild),
    dispose() {
      isDisposed = true
      state.isIdle = false
      reveal.dispose()
      for (const timer of [graceTimer, silenceTimer, deltaTimer]) timer.stop()
      for (const proposal of proposals.values()) proposal.pause()
    },
    resume() {
      isDisposed = false
      reveal.resume()
      for (const proposal of proposals.values()) proposal.resume()
      rebuild()
    },
  }
}
