import { dequal } from 'dequal/lite'
import { errorText, isAccessLost } from '#shared/api-error.ts'
import { createSnapshotStore, type ReadableStore } from '#shared/snapshot-store.ts'
import type { WorkflowSummaries } from '#ui/state/api/clients/workflows.ts'
import type { WorkflowDetail, WorkflowRun, WorkflowRunTotals } from '#ui/state/api/workflow-records.ts'
import { keepIfSame } from '#ui/state/conversation/lists.ts'
import { buildWorkflowSteps, type WorkflowModel } from '../model/build-steps.ts'
import { firstUnsettledStep, statusesFromFlow } from '../model/run-statuses.ts'
import { isBehind, keepEqual, type WorkflowAccess } from '../run/run-store.ts'

export interface WorkflowsState {
  readonly summaries: WorkflowSummaries | null
  readonly summariesError: string | null
  /** The latest runs of all workflows. */
  readonly runs: readonly WorkflowRun[]
  readonly totals: WorkflowRunTotals | null
  /** The path of the workflow that is open. */
  readonly selected: string | null
  readonly detail: WorkflowDetail | null
  readonly detailError: string | null
  readonly requestedRun: string | null
  readonly run: WorkflowRun | null
  readonly runError: string | null
  readonly selectedStep: string | null
}

export interface WorkflowsStore extends ReadableStore<WorkflowsState> {
  /** One round of reading everything that is shown. */
  poll(signal: AbortSignal): Promise<void>
  /** The conversation tells how a run goes on, which a round would only find out later. */
  receive(run: WorkflowRun): void
  /** Null leads back to the list. */
  chooseWorkflow(path: string | null): void
  /** Null shows the steps alone. */
  chooseRun(runId: string | null): void
  /** The same step again closes it. */
  chooseStep(stepId: string): void
  dispose(): void
}

const noRun = { requestedRun: null, run: null, runError: null, selectedStep: null } as const

const empty: WorkflowsState = {
  summaries: null,
  summariesError: null,
  runs: [],
  totals: null,
  selected: null,
  detail: null,
  detailError: null,
  ...noRun,
}

export const modelOf = ({ definition, pipeline_checkpoints, pipeline_commands }: WorkflowDetail): WorkflowModel =>
  buildWorkflowSteps(definition, pipeline_checkpoints, undefined, pipeline_commands)

/** The workflows of one agent: the list, and one of them with one of its runs. */
export function createWorkflowsStore({ api, call }: WorkflowAccess): WorkflowsStore {
  const store = createSnapshotStore(empty)
  const state = store.getSnapshot
  const update = (change: Partial<WorkflowsState>) => store.set(keepIfSame(state(), { ...state(), ...change }))
  let detailLoad: AbortController | null = null
  let runLoad: AbortController | null = null
  /** The shown run as the list told of it when it was read last. */
  let listedRun: WorkflowRun | undefined

  function chooseWorkflow(path: string | null): void {
    detailLoad?.abort()
    detailLoad = null
    runLoad?.abort()
    update({ selected: path, detail: null, detailError: null, ...noRun })
    if (path !== null) void loadDetail(path)
  }

  async function loadDetail(workflowPath: string, pass?: AbortSignal): Promise<void> {
    const load = new AbortController()
    detailLoad = load
    const signal = pass ? AbortSignal.any([load.signal, pass]) : load.signal
    try {
      const { workflows } = await api.workflows({ ...call, workflowPath, signal })
      if (signal.aborted) return
      const detail = workflows.find(({ path }) => path === workflowPath) ?? null
      update({
        detail: keepEqual(state().detail, detail),
        detailError: detail ? null : 'This workflow could not be found.',
      })
    } catch (error) {
      if (signal.aborted) return
      const isLost = isAccessLost(error)
      if (isLost) update({ summaries: null })
      // One failed round of many takes nothing away from whoever reads.
      const detail = pass && !isLost ? state().detail : null
      update({ detail, detailError: errorText(error, 'This workflow could not be loaded.') })
    } finally {
      if (detailLoad === load) detailLoad = null
    }
  }

  const loseAccess = () => {
    update({ summaries: null, runs: [], totals: null })
    chooseWorkflow(null)
  }

  async function readSummaries(signal: AbortSignal): Promise<void> {
    try {
      const summaries = await api.workflowSummaries({ ...call, signal })
      if (!signal.aborted) update({ summaries: keepEqual(state().summaries, summaries), summariesError: null })
    } catch (error) {
      if (signal.aborted) return
      if (isAccessLost(error)) loseAccess()
      update({ summariesError: errorText(error, 'Workflows could not be loaded.') })
    }
  }

  /** What comes along with the list may stay as it is for a while. */
  async function readAside(
    signal: AbortSignal,
    read: () => Promise<Partial<WorkflowsState>>,
    lost: Partial<WorkflowsState>,
  ): Promise<void> {
    try {
      const change = await read()
      if (!signal.aborted) update(change)
    } catch (error) {
      if (!signal.aborted && isAccessLost(error)) update(lost)
    }
  }

  const inList = (runId: string) => state().runs.find(({ id }) => id === runId)

  /** An answer in the conversation changes a run that has stopped, which only the list tells of. */
  async function refreshRun(signal?: AbortSignal): Promise<void> {
    const { run } = state()
    if (!run) return
    const listed = inList(run.id)
    if (run.finished_at && keepEqual(listedRun, listed) === listedRun) return
    try {
      const next = await api.workflowRun({ ...call, runId: run.id, signal })
      if (signal?.aborted || state().run !== run) return
      listedRun = listed
      update({ run: keepEqual(run, next), runError: null })
    } catch (error) {
      if (signal?.aborted || state().run !== run) return
      update({ runError: errorText(error, 'The run could not be refreshed.') })
    }
  }

  async function loadRun(runId: string): Promise<void> {
    const { signal } = (runLoad = new AbortController())
    try {
      const run = await api.workflowRun({ ...call, runId, signal })
      if (signal.aborted) return
      const { detail } = state()
      const statuses = detail && statusesFromFlow(run, detail.digest, modelOf(detail).steps)
      listedRun = inList(runId)
      update({ run, selectedStep: firstUnsettledStep(run, statuses) })
    } catch (error) {
      if (!signal.aborted) update({ runError: errorText(error, 'The run could not be loaded.') })
    }
  }

  return {
    getSnapshot: store.getSnapshot,
    subscribe: store.subscribe,
    async poll(signal) {
      const { selected } = state()
      await Promise.all([
        readSummaries(signal),
        readAside(
          signal,
          async () => ({ totals: keepEqual(state().totals, await api.workflowRunTotals({ ...call, signal })) }),
          { totals: null },
        ),
        readAside(
          signal,
          async () => ({ runs: keepEqual(state().runs, (await api.workflowRuns({ ...call, signal })).items) }),
          { runs: [] },
        ),
        selected !== null && !detailLoad && loadDetail(selected, signal),
      ])
      if (!signal.aborted) await refreshRun(signal)
    },
    receive(news) {
      const known = inList(news.id)
      if (!known || isBehind(news, known) || dequal(news, known)) return
      update({ runs: state().runs.map((run) => (run === known ? news : run)) })
      if (state().run?.id === news.id) void refreshRun()
    },
    chooseWorkflow,
    chooseRun(runId) {
      runLoad?.abort()
      update({ ...noRun, requestedRun: runId })
      if (runId !== null) void loadRun(runId)
    },
    chooseStep: (stepId) => update({ selectedStep: state().selectedStep === stepId ? null : stepId }),
    dispose() {
      detailLoad?.abort()
      runLoad?.abort()
    },
  }
}
