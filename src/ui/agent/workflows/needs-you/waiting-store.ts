import { dequal } from 'dequal/lite'
import { createSnapshotStore, type ReadableStore } from '#shared/snapshot-store.ts'
import { type WorkflowRun, workflowRun } from '#ui/state/api/workflow-records.ts'
import type { ConversationClient, ConversationRecord, PendingQuestion } from '#ui/state/conversation/types.ts'

/** One thing that waits for the person. The key names this very question, not only who asks. */
export type WaitingEntry = (
  | { readonly key: string; readonly type: 'question'; readonly question: PendingQuestion }
  | { readonly key: string; readonly type: 'run'; readonly run: WorkflowRun }
  | {
      readonly key: string
      readonly type: 'stopped'
      readonly notice: { readonly run: WorkflowRun; readonly occurred_at: string; readonly message: string }
    }
) & {
  /** It waits no longer. */
  readonly isOver?: boolean
}

/** What somebody answered or had begun to answer stays, unless a message shows the run now. */
function entriesThatEnded(
  before: readonly WaitingEntry[],
  waiting: readonly WaitingEntry[],
  shownRuns: ReadonlySet<string>,
): WaitingEntry[] {
  const listed = new Set(waiting.map(({ key }) => key))
  return before.flatMap((entry) => {
    const isShown = listed.has(entry.key) || (entry.type === 'run' && shownRuns.has(entry.run.id))
    return isShown || entry.type === 'stopped' ? [] : { ...entry, isOver: true }
  })
}

/** What waits and has no card of its own among the messages. */
export function waitingEntries(
  { pending_question, waiting_runs, stopped_runs }: ConversationRecord,
  shownRuns: ReadonlySet<string>,
): WaitingEntry[] {
  const entries: WaitingEntry[] = []
  if (pending_question) {
    entries.push({ key: `question:${pending_question.id}`, type: 'question', question: pending_question })
  }
  for (const record of waiting_runs ?? []) {
    const run = workflowRun(record)
    if (run?.finished_at && !shownRuns.has(run.id)) {
      entries.push({ key: `run:${run.id}:${run.finished_at}`, type: 'run', run })
    }
  }
  for (const { id, run: record, occurred_at, message } of stopped_runs ?? []) {
    const run = workflowRun(record)
    if (run && !shownRuns.has(run.id)) {
      entries.push({ key: `stopped:${id}`, type: 'stopped', notice: { run, occurred_at, message } })
    }
  }
  return entries
}

/** Tells only when something else waits: the conversation itself changes with every piece of a reply. */
export function createWaitingStore(conversation: ConversationClient): ReadableStore<readonly WaitingEntry[]> {
  const read = (before: readonly WaitingEntry[]) => {
    const shownRuns = new Set<string>()
    for (const { parts } of conversation.getCanonicalMessages()) {
      for (const part of parts ?? []) if (part.type === 'workflow_run') shownRuns.add(part.run_id)
    }
    const waiting = waitingEntries(conversation.getSnapshot().conversation, shownRuns)
    return [...waiting, ...entriesThatEnded(before, waiting, shownRuns)]
  }
  const store = createSnapshotStore<readonly WaitingEntry[]>(read([]))
  const refresh = () => {
    const next = read(store.getSnapshot())
    if (!dequal(next, store.getSnapshot())) store.set(next)
  }
  return {
    getSnapshot: store.getSnapshot,
    subscribe(listener) {
      refresh()
      const stops = [store.subscribe(listener), conversation.subscribeCheckpoints(refresh)]
      return () => {
        for (const stop of stops) stop()
      }
    },
  }
}
