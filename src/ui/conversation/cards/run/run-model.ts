import type { RunStatus, RunStep } from '#shared/records/cards/run.ts'
import { formatDuration } from '../format/numbers.ts'
import type { StatusPillTone } from '../kit/marks.tsx'
import type { CardStatus } from '../kit/status-glyph.tsx'

export const runStatuses: Record<RunStatus, { glyph: CardStatus; label: string; pill: StatusPillTone }> = {
  passed: { glyph: 'pass', label: 'Passed', pill: 'ok' },
  failed: { glyph: 'fail', label: 'Failed', pill: 'fail' },
  running: { glyph: 'run', label: 'Running', pill: 'run' },
  queued: { glyph: 'wait', label: 'Queued', pill: 'neutral' },
  skipped: { glyph: 'skip', label: 'Skipped', pill: 'neutral' },
  cancelled: { glyph: 'skip', label: 'Cancelled', pill: 'neutral' },
}

/** In seconds. A running step has been at it since it began. */
export function stepDuration({ status, duration_s, started_at }: RunStep, readAt: string): number | null {
  if (duration_s !== undefined) return duration_s
  if (status !== 'running' || started_at === undefined) return null
  return Math.max(0, (Date.parse(readAt) - Date.parse(started_at)) / 1000)
}

export function isExpandable({ children, log_tail, inference }: RunStep): boolean {
  return !!children?.length || log_tail !== undefined || !!inference?.length
}

/** The innermost step that failed, if that isn't the step itself. */
export function failurePoint(step: RunStep): RunStep | null {
  if (step.status !== 'failed') return null
  const child = step.children?.find(({ status }) => status === 'failed')
  return child ? (failurePoint(child) ?? child) : null
}

export interface StepList {
  shown: readonly RunStep[]
  /** Finished without anything to say about them. */
  folded: readonly RunStep[]
}

const needsAttention = ({ status }: RunStep) => status === 'failed' || status === 'running' || status === 'queued'
const maxOthers = 4

export function foldSteps(steps: readonly RunStep[]): StepList {
  const others = steps.filter((step) => !needsAttention(step))
  if (others.length === steps.length || others.length <= maxOthers) return { shown: steps, folded: [] }
  return { shown: steps.filter(needsAttention), folded: others }
}

/** "5 passed, 1 skipped · 3m 4s" */
export function describeFolded(steps: readonly RunStep[]): string {
  const counts = new Map<RunStatus, number>()
  for (const { status } of steps) counts.set(status, (counts.get(status) ?? 0) + 1)
  const text = [...counts].map(([status, count]) => `${count} ${runStatuses[status].label.toLowerCase()}`).join(', ')
  const seconds = steps.reduce((sum, { duration_s = 0 }) => sum + duration_s, 0)
  return seconds === 0 ? text : `${text} · ${formatDuration(seconds * 1000)}`
}
