import { formatShortAge } from '#ui/base/common/times.ts'
import type { AutomationRun, Workflow } from './activity-records.ts'

export interface AutomationRow {
  readonly key: string
  readonly name: string
  readonly detail: string
  readonly running: boolean
}

const results: Readonly<Record<string, string>> = { succeeded: 'Done', cancelled: 'Cancelled', sleeping: 'Waiting' }

/** Such a run goes on when the person has answered, which is no failure. */
const askingStatuses = ['needs_approval', 'needs_input', 'blocked']

const isAsking = ({ needs_you, status }: AutomationRun) => needs_you || askingStatuses.includes(status)

const withAge = (word: string, time: string | null | undefined, now: number): string | null => {
  const age = formatShortAge(time, now)
  return age && `${word} · ${age}`
}

function runDetail(run: AutomationRun, now: number): string {
  const { status, started_at } = run
  if (isAsking(run)) return 'Needs you'
  if (status === 'running') return 'Running'
  const result = results[status] ?? 'Failed'
  return withAge(result, started_at, now) ?? result
}

const fileName = (path: string) =>
  path
    .split('/')
    .at(-1)!
    .replace(/\.[^.]*$/, '')

/** What goes on comes first, then what happened last to each of the others. */
export function automationActivityRows(
  runs: readonly AutomationRun[],
  workflows: readonly Workflow[],
  now: number,
): AutomationRow[] {
  const names = new Map(workflows.map(({ path, name }) => [path, name]))
  const rowOf = (run: AutomationRun): AutomationRow => ({
    key: run.id,
    name: names.get(run.workflow_path) || fileName(run.workflow_path) || 'Workflow run',
    detail: runDetail(run, now),
    running: run.status === 'running',
  })
  const isActive = (run: AutomationRun) => run.status === 'running' || isAsking(run)
  const active = runs
    .filter(isActive)
    .toSorted((a, b) => Number(b.status === 'running') - Number(a.status === 'running'))
  const activeRows = active.map(rowOf)
  if (workflows.length === 0) return [...activeRows, ...runs.filter((run) => !isActive(run)).map(rowOf)]

  const activePaths = new Set(active.map(({ workflow_path }) => workflow_path))
  const others = workflows
    .filter(({ path }) => !activePaths.has(path))
    .map(({ path, name, lastRunAt }): AutomationRow => {
      const last = runs.find(({ workflow_path }) => workflow_path === path)
      const detail = last ? runDetail(last, now) : (withAge('Ran', lastRunAt, now) ?? 'No recent runs')
      return { key: path, name: name || fileName(path), detail, running: false }
    })
  return [...activeRows, ...others]
}
