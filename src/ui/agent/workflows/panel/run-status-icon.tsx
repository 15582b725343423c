import { DotGridSpinner } from '#ui/base/common/dot-grid-spinner.tsx'
import { Icon } from '#ui/base/kit/icon.tsx'
import { CheckCircle2, CircleDashed, Clock, Pause, XCircle } from '#ui/base/kit/icons/registry.ts'
import type { WorkflowRun } from '#ui/state/api/workflow-records.ts'
import { runStatusWords } from '../texts/run-texts.ts'

function lookOf({ status, stalled, needs_you }: WorkflowRun) {
  if (stalled) return { icon: CircleDashed, tone: 'warning' } as const
  if (status === 'running') return null
  if (status === 'needs_approval' || status === 'needs_input' || needs_you) {
    return { icon: Pause, tone: 'warning' } as const
  }
  if (status === 'sleeping') return { icon: Clock, tone: 'muted' } as const
  if (status === 'succeeded') return { icon: CheckCircle2, tone: 'live' } as const
  if (status === 'cancelled' || status === 'interrupted') return { icon: CircleDashed, tone: 'muted' } as const
  return { icon: XCircle, tone: 'danger' } as const
}

/** How a run stands, in one sign. */
export function RunStatusIcon({ run }: { run: WorkflowRun }) {
  const words = runStatusWords(run)
  const look = lookOf(run)
  return (
    <span role="img" aria-label={words} title={words} className="inline-flex">
      {look ? <Icon {...look} size="sm" /> : <DotGridSpinner className="text-live" />}
    </span>
  )
}
