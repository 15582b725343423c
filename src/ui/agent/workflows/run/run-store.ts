import { dequal } from 'dequal/lite'
import { errorText } from '#shared/api-error.ts'
import { createSnapshotStore, type ReadableStore } from '#shared/snapshot-store.ts'
import type { ApiClient } from '#ui/state/api/api-client.ts'
import type { AgentCall } from '#ui/state/api/request.ts'
import type { RunCheckpoint, WorkflowRun } from '#ui/state/api/workflow-records.ts'
import { sendOrRead, UnknownOutcome } from './send-or-read.ts'

export type WorkflowApi = ApiClient['conversations']

/** What every view of an agent's workflows asks the service with. */
export interface WorkflowAccess {
  readonly api: WorkflowApi
  readonly call: Pick<AgentCall, 'organizationId' | 'agentId'>
  readonly openLink?: ((url: string) => void) | undefined
  /** Lives as long as the person is signed in. An answer that they have begun is kept with it. */
  readonly signIn?: object
}

/** The earlier value when the next one says the same: a poll that brings nothing new changes nothing. */
export const keepEqual = <T>(earlier: T, next: T): T => (dequal(earlier, next) ? earlier : next)

/** What the conversation told of a run last. Whatever else shows runs hears of it here. */
export const runNews = createSnapshotStore<WorkflowRun | null>(null)

export type Decision = 'approve' | 'decline'

/** A place where a run waits for a decision. */
export interface RunPause {
  readonly checkpoint: RunCheckpoint
  readonly resumeCount: number
  /** What was decided here. */
  readonly decision: Decision | null
  /** `sent`: the service has confirmed it. `elsewhere`: it was decided, and nobody knows whether by this. */
  readonly outcome: 'sent' | 'elsewhere' | null
}

export interface RunDetailsState {
  /** The newest record that is known. */
  readonly run: WorkflowRun
  /** The steps and decisions are there too. */
  readonly isLoaded: boolean
  readonly open: boolean
  readonly retrying: boolean
  readonly error: string | null
  /** The pause that was decided here last. */
  readonly decided: RunPause | null
  readonly decisionError: string | null
}

export interface RunDetails extends ReadableStore<RunDetailsState> {
  /** A record from outside: a list that was read again, or a message that changed. */
  receive(run: WorkflowRun): void
  setOpen(open: boolean): void
  /** Reads a run again that goes on or waits for somebody. */
  refresh(): Promise<void>
  retry(): Promise<void>
  decide(pause: RunPause, decision: Decision): Promise<void>
  /** An answer was sent; the run is as the service told then. */
  settled(run: WorkflowRun): void
  dispose(): void
}

/** Nothing more happens to the run by itself, and nobody is asked anything. */
const isRunOver = ({ finished_at, needs_you, can_approve, can_answer }: WorkflowRun): boolean =>
  Boolean(finished_at) && !needs_you && !can_approve && !can_answer

/** A list that was asked before the last change may come after it. */
export const isBehind = (run: WorkflowRun, known: WorkflowRun): boolean =>
  run.resume_count < known.resume_count ||
  (run.resume_count === known.resume_count && run.step_count < known.step_count)

/** Lists leave out what only the run itself tells. */
const withKnownSteps = (run: WorkflowRun, known: WorkflowRun): WorkflowRun => ({
  ...run,
  steps: run.steps ?? known.steps ?? null,
  decision_history: run.decision_history ?? known.decision_history ?? null,
})

/** One run, whose record comes from four sides. The newest request wins, whichever answer comes first. */
export function createRunDetails(access: WorkflowAccess, first: WorkflowRun, isOpen = false): RunDetails {
  const { api, call } = access
  const store = createSnapshotStore<RunDetailsState>({
    run: first,
    isLoaded: isOpen,
    open: isOpen,
    retrying: false,
    error: null,
    decided: null,
    decisionError: null,
  })
  const update = (change: Partial<RunDetailsState>) => {
    const known = store.getSnapshot()
    // What went wrong at one pause says nothing about the next.
    const isOtherPause = change.run !== undefined && change.run.resume_count !== known.run.resume_count
    store.set({ ...known, ...(isOtherPause && { decisionError: null }), ...change })
  }
  const runCall = { ...call, runId: first.id }
  let received = first
  /** What became of the run could not be read yet. */
  let isUncertain = false
  let generation = 0
  let loads = new AbortController()

  const show = (run: WorkflowRun, more: Partial<RunDetailsState> = {}) => {
    const known = store.getSnapshot()
    const isNews = !known.isLoaded || !dequal(known.run, run)
    if (isNews || Object.keys(more).length > 0) update({ run: isNews ? run : known.run, isLoaded: true, ...more })
  }
  /** Whatever is under way is out of date. */
  const begin = (): number => {
    loads.abort()
    loads = new AbortController()
    return ++generation
  }

  async function load(): Promise<void> {
    const current = begin()
    try {
      const run = await api.workflowRun({ ...runCall, signal: loads.signal })
      if (current !== generation) return
      isUncertain = false
      show(run, store.getSnapshot().error === null ? {} : { error: null })
    } catch (error) {
      if (current !== generation) return
      isUncertain = true
      update({ error: errorText(error, 'This run could not be loaded. Try again.') })
    }
  }

  /** Shows what a change answered, unless the conversation has told of the run meanwhile: then it is older than that. */
  function settle(run: WorkflowRun, receivedBefore: WorkflowRun, more: Partial<RunDetailsState>): void {
    begin()
    if (received === receivedBefore) return show(run, more)
    update(more)
    void load()
  }

  return {
    getSnapshot: store.getSnapshot,
    subscribe: store.subscribe,
    receive(run) {
      if (dequal(run, received)) return
      received = run
      const known = store.getSnapshot()
      const isOld = isBehind(run, known.run)
      if (!isOld) update({ run: known.isLoaded ? withKnownSteps(run, known.run) : run })
      if ((known.open || isOld) && !known.retrying) void load()
    },
    setOpen(open) {
      update({ open, error: null })
      if (open) void load()
      else begin()
    },
    async refresh() {
      const { retrying, run } = store.getSnapshot()
      if (!retrying && (isUncertain || !isRunOver(run))) await load()
    },
    async retry() {
      const { retrying, run: failed } = store.getSnapshot()
      if (retrying) return
      begin()
      const receivedBefore = received
      update({ retrying: true, error: null })
      try {
        const { now } = await settlePause(
          access,
          first.id,
          (run) => run.retry_step_id === failed.retry_step_id && run.resume_count === failed.resume_count,
          () => api.retryWorkflowRun(runCall),
        )
        settle(now, receivedBefore, { retrying: false })
      } catch (error) {
        isUncertain = error instanceof UnknownOutcome
        update({ retrying: false, error: errorText(error, 'The step could not be retried. Try again.') })
      }
    },
    async decide(pause, decision) {
      const { checkpoint, resumeCount } = pause
      const receivedBefore = received
      begin()
      // Kept here, since the run may go on before the answer is there.
      const decided: RunPause = { checkpoint, resumeCount, decision, outcome: null }
      update({ decided, decisionError: null })
      try {
        const { now, isConfirmed } = await settlePause(
          access,
          first.id,
          (run) => run.can_approve && run.resume_count === resumeCount,
          () => api.approveWorkflowRun({ ...runCall, approved: decision === 'approve', checkpoint, resumeCount }),
        )
        const outcome = isConfirmed ? 'sent' : 'elsewhere'
        settle(now, receivedBefore, { error: null, decided: { ...decided, outcome } })
      } catch (error) {
        update({ decided: null, decisionError: errorText(error, 'Your decision could not be sent. Try again.') })
      }
    },
    settled(run) {
      begin()
      show(run, { error: null })
    },
    dispose: () => void begin(),
  }
}

/** The pause that the person can decide, or has just decided here. Lists may still tell of it for a while. */
export function shownPause({ run, decided }: RunDetailsState): RunPause | null {
  const { checkpoint, can_approve, resume_count: resumeCount, status } = run
  const isStale = decided !== null && resumeCount <= decided.resumeCount
  if (can_approve && checkpoint && !isStale) return { checkpoint, resumeCount, decision: null, outcome: null }
  if (decided?.outcome !== 'sent') return decided
  // Later it goes on because of something else, such as an answer or a step that was tried again.
  const isGoingOn = status === 'running' && resumeCount <= decided.resumeCount + 1
  return isGoingOn || (isStale && can_approve) ? decided : null
}

/** Sends what a pause of a run waits for, or reads what has become of it. */
export const settlePause = (
  { api, call }: WorkflowAccess,
  runId: string,
  isSamePause: (run: WorkflowRun) => boolean,
  send: () => Promise<WorkflowRun>,
) => sendOrRead(send, () => api.workflowRun({ ...call, runId }), isSamePause)
