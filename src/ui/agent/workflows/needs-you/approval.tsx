import { Button } from '#ui/base/kit/button.tsx'
import { CheckCircle2, CircleAlert } from '#ui/base/kit/icons/registry.ts'
import type { WorkflowRun } from '#ui/state/api/workflow-records.ts'
import type { Decision, RunPause } from '../run/run-store.ts'
import { FailureLine } from '../run/text-blocks.tsx'
import { runStatusBadge } from '../texts/run-texts.ts'
import { SentLine } from './sent-line.tsx'

export interface RunApprovalControlsProps {
  run: WorkflowRun
  pause: RunPause
  /** The element that says what is decided, which is read out with the buttons. */
  promptId: string | undefined
  error: string | null
  onDecide: (decision: Decision) => void
}

/** For one pause of a run. Whoever shows them keys them by it. */
export function RunApprovalControls({ run, pause, promptId, error, onDecide }: RunApprovalControlsProps) {
  const { decision, outcome } = pause
  if (outcome === 'elsewhere')
    return <SentLine icon={CircleAlert}>This was decided meanwhile · {runStatusBadge(run).label}</SentLine>
  if (decision && outcome === 'sent') {
    const isApproved = decision === 'approve'
    return (
      <SentLine icon={CheckCircle2} tone={isApproved ? 'success' : 'muted'}>
        {isApproved ? 'Approved. The run is going on.' : 'Declined. The run is stopping.'}
      </SentLine>
    )
  }
  const isSending = decision !== null
  return (
    <div className="flex flex-col gap-2">
      <FailureLine text={error} />
      <div className="flex justify-end gap-2">
        <Button
          variant="outline"
          disabled={isSending}
          focusableWhenDisabled
          aria-describedby={promptId}
          onClick={() => onDecide('decline')}
        >
          {decision === 'decline' ? 'Declining…' : 'Decline'}
        </Button>
        <Button
          variant="primary"
          disabled={isSending}
          focusableWhenDisabled
          aria-describedby={promptId}
          onClick={() => onDecide('approve')}
        >
          {decision === 'approve' ? 'Approving…' : 'Approve'}
        </Button>
      </div>
    </div>
  )
}
