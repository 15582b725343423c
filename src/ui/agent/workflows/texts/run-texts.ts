import { relativeTimeText } from '#ui/base/common/times.ts'
import type { WorkflowRun } from '#ui/state/api/workflow-records.ts'
import { workflowDisplayName } from '../model/names.ts'
import { formatRunSeconds, formatUsd } from './numbers.ts'

export type StatusTone = 'info' | 'success' | 'warning' | 'neutral' | 'danger' | 'strong'

export interface StatusBadge {
  readonly label: string
  readonly tone: StatusTone
}

const runStatuses = new Map<string, StatusBadge>([
  ['running', { label: 'Running', tone: 'info' }],
  ['succeeded', { label: 'Succeeded', tone: 'success' }],
  ['blocked', { label: 'Needs you', tone: 'warning' }],
  ['sleeping', { label: 'Waiting', tone: 'neutral' }],
  ['step_failed', { label: 'Step failed', tone: 'danger' }],
  ['failed', { label: 'Failed', tone: 'danger' }],
  ['needs_approval', { label: 'Waiting for approval', tone: 'warning' }],
  ['needs_input', { label: 'Waiting for input', tone: 'warning' }],
  ['cancelled', { label: 'Cancelled', tone: 'strong' }],
  ['interrupted', { label: 'Interrupted', tone: 'danger' }],
  ['budget_exceeded', { label: 'Budget used', tone: 'warning' }],
])

/** A newer service may know more statuses than this client: their own words say enough. */
const plainBadge = (status: string): StatusBadge => {
  const words = status.replaceAll('_', ' ').trim() || 'unknown'
  return { label: words.charAt(0).toUpperCase() + words.slice(1), tone: 'neutral' }
}

export function runStatusBadge({
  status,
  needs_you,
  stalled,
}: Pick<WorkflowRun, 'status' | 'needs_you' | 'stalled'>): StatusBadge {
  if (needs_you) return { label: 'Needs you', tone: 'warning' }
  if (stalled) return { label: 'Not responding', tone: 'warning' }
  return runStatuses.get(status) ?? plainBadge(status)
}

/** The status in the middle of a sentence. */
export function runStatusWords({ status, needs_you, stalled }: WorkflowRun): string {
  if (needs_you) return 'needs you'
  if (stalled) return 'not responding'
  return status === 'sleeping' ? 'waiting' : status.replaceAll('_', ' ')
}

export function runTitle({
  automation,
  workflow_path,
  action,
}: Pick<WorkflowRun, 'automation' | 'workflow_path' | 'action'>): string {
  const name = automation?.name || (workflow_path && workflowDisplayName(workflow_path))
  return action === 'resume' ? `Resumed ${name || 'workflow'}` : name || 'Workflow'
}

export interface RunNoteText {
  readonly text: string
  /** The text is an error message, which says little to a person. */
  readonly broken: boolean
}

export function runNote({ status, stalled, note, error }: WorkflowRun): RunNoteText | null {
  if (stalled) {
    const text = 'The agent’s computer hasn’t reported on this run for a few minutes. The run continues when it’s back.'
    return { text, broken: false }
  }
  if (note) return { text: note, broken: false }
  return error ? { text: error, broken: ['step_failed', 'failed', 'interrupted'].includes(status) } : null
}

export const runNoteUnlessSleeping = (run: WorkflowRun): RunNoteText | null =>
  run.status === 'sleeping' ? null : runNote(run)

/** When a sleeping run goes on. */
export function wakeText({ status, wake_at }: WorkflowRun, now: number): string | null {
  if (status !== 'sleeping' || !wake_at) return null
  const time = relativeTimeText(wake_at, now)
  return time && Date.parse(wake_at) > now ? `Looks again ${time.text}` : 'Looks again soon'
}

/** Money and time used, each with its limit. */
export function runCostTexts({ spent_usd, budget_usd, running_seconds, budget_seconds }: WorkflowRun): string[] {
  const money = formatUsd(spent_usd)
  return [
    ...(spent_usd > 0 ? [budget_usd ? `${money} of ${formatUsd(budget_usd)}` : money] : []),
    ...(budget_seconds ? [`${formatRunSeconds(running_seconds)} of ${formatRunSeconds(budget_seconds)} run time`] : []),
  ]
}
