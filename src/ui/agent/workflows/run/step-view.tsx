import { useEffect, useRef, useState } from 'react'
import { errorText } from '#shared/api-error.ts'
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
  const [output, setOutput] = useState<string | null>(null)
  const [isLoading, setIsLoading] = useState(false)
  const [error, setError] = useState<string | null>(null)
  const request = useRef<AbortController | null>(null)
  useEffect(() => () => request.current?.abort(), [])
  const canShowMore = output === null && !step.output_preview_complete

  async function loadOutput() {
    request.current?.abort()
    const { signal } = (request.current = new AbortController())
    setIsLoading(true)
    setError(null)
    try {
      const text = await api.workflowStepOutput({ ...call, runId, stepId: step.id, signal })
      if (signal.aborted) return
      setOutput(text)
    } catch (failure) {
      if (signal.aborted) return
      setError(errorText(failure, 'The full output could not be loaded. Try again.'))
    }
    setIsLoading(false)
  }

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
              disabled={isLoading}
              focusableWhenDisabled
              onClick={() => void loadOutput()}
            >
              {isLoading ? 'Loading…' : 'Show full output'}
            </Button>
          )}
        </div>
      )}
      {step.conversation_id && <StepConversation access={access} conversationId={step.conversation_id} />}
    </RunStepAttempt>
  )
}
