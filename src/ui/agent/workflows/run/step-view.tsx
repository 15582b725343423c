import { useState } from 'react'
import { useAction } from '#ui/base/common/use-action.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Callout } from '#ui/base/kit/callout.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import type { WorkflowRunStep } from '#ui/state/api/workflow-records.ts'
import type { WorkflowAccess } from './run-store.ts'
import { RunStepAttempt } from './step-attempt.tsx'
import { StepConversation } from './step-conversation.tsx'

export interface RunStepViewProps {
  access: WorkflowAccess
  runId: string
  step: WorkflowRunStep
  onRetry?: (() => void) | undefined
  retrying: boolean
}

/** One attempt of a step with what the person can do about it. */
export function RunStepView({ access, runId, step, onRetry, retrying }: RunStepViewProps) {
  const { api, call } = access
  const [loaded, setLoaded] = useState<{ readonly text: string; readonly status: string } | null>(null)
  const { pending, error, run } = useAction()
  // What was read while the step ran is not all that it wrote.
  const output = loaded?.status === step.status ? loaded.text : null
  const canShowMore = output === null && !step.output_preview_complete

  const loadOutput = () =>
    run(async (signal) => {
      const text = await api.workflowStepOutput({ ...call, runId, stepId: step.id, signal })
      setLoaded({ text, status: step.status })
    }, 'The full output could not be loaded. Try again.')

  return (
    <RunStepAttempt step={step} output={output}>
      {error && <Callout tone="danger" description={error} />}
      {step.output_truncated && !canShowMore && (
        <Text as="p" size="sm" tone="muted">
          Output was cut.
        </Text>
      )}
      {(onRetry || canShowMore) && (
        <div className="flex flex-wrap gap-2">
          {onRetry && (
            <Button variant="secondary" size="compact" disabled={retrying} focusableWhenDisabled onClick={onRetry}>
              {retrying ? 'Retrying…' : 'Retry step'}
            </Button>
          )}
          {canShowMore && (
            <Button
              variant="ghost"
              size="compact"
              flush={onRetry ? undefined : 'start'}
              disabled={pending}
              focusableWhenDisabled
              onClick={() => void loadOutput()}
            >
              {pending ? 'Loading…' : 'Show full output'}
            </Button>
          )}
        </div>
      )}
      {step.conversation_id && <StepConversation access={access} conversationId={step.conversation_id} />}
    </RunStepAttempt>
  )
}
