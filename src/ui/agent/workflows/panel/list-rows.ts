import type { WorkflowRun, WorkflowTotals } from '#ui/state/api/workflow-records.ts'
import { workflowDisplayName } from '../model/names.ts'
import { costText } from '../texts/numbers.ts'
import type { WorkflowsState } from './panel-store.ts'

export interface WorkflowListRow {
  readonly path: string
  readonly name: string
  readonly description: string | null
  readonly lastRan: string | null
  readonly counted: string | null
  readonly lastRun: WorkflowRun | null
}

export function runCountText({ runs, failed, spent_usd, cost_complete }: WorkflowTotals): string {
  const parts = [runs === 1 ? '1 run' : `${runs} runs`, failed > 0 && `${failed} failed`]
  return [...parts, costText({ spent_usd, cost_complete })].filter(Boolean).join(' · ')
}

type Known = Pick<WorkflowsState, 'summaries' | 'summariesError' | 'totals' | 'runs'>

/** When the workflows cannot be read, those that ran lately are still known. */
export function workflowListRows({ summaries, summariesError, totals, runs }: Known): WorkflowListRow[] {
  const listed = summaries
    ? summaries.workflows
    : summariesError !== null
      ? (totals?.workflows.map(({ workflow_path: path }) => ({ path, name: path, description: null })) ?? [])
      : []
  return listed.map(({ path, name, description }) => {
    const total = totals?.workflows.find(({ workflow_path }) => workflow_path === path)
    const lastRun = runs.find(({ workflow_path }) => workflow_path === path) ?? null
    return {
      path,
      name: workflowDisplayName(name || path),
      description,
      lastRan: total?.last_run_at ?? lastRun?.started_at ?? null,
      counted: total ? runCountText(total) : null,
      lastRun,
    }
  })
}
