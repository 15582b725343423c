import { Fragment, type ReactNode } from 'react'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { Text } from '#ui/base/kit/text.tsx'
import type { WorkflowRun, WorkflowRunStep } from '#ui/state/api/workflow-records.ts'
import type { WorkflowStep } from '../model/build-steps.ts'
import { humanizeStepId } from '../model/names.ts'
import { stepSummary } from '../model/step-texts.ts'
import { modelLabel } from '../texts/model-label.ts'
import { capitalized } from '../texts/origins.ts'
import { runDuration } from '../texts/numbers.ts'
import { longListItem } from './long-list-item.ts'
import { CodeBlock, ErrorBlock, Fold, WrappedParagraph } from './text-blocks.tsx'

export interface RunStepAttemptProps {
  step: WorkflowRunStep
  /** The whole output, in place of its preview. */
  output?: string | null
  children?: ReactNode
}

/** One attempt of one step, as it ran. */
export function RunStepAttempt({ step, output, children }: RunStepAttemptProps) {
  const { summary, risk, stopped, waited, error } = step
  const shownOutput = output ?? step.output_preview
  const stop = stopped ?? (waited ? { note: null, reason: waited.reason } : null)
  return (
    <div className="flex min-w-0 flex-col gap-1.5">
      <AttemptLine step={step} />
      {summary && <WrappedParagraph text={summary} />}
      {risk && (
        <Text as="p" size="sm" tone="muted" breakWords>
          {risk.level === 'obvious' ? 'Obvious change' : 'Change needs review'}
          {risk.reason && `: ${risk.reason}`}
        </Text>
      )}
      {stop ? (
        <>
          {stop.note && <WrappedParagraph text={stop.note} />}
          {stop.reason && (
            <Text as="p" size="sm" tone="muted" breakWords>
              {stop.reason}
            </Text>
          )}
          {shownOutput && (
            <Fold label="The step's full reply">
              <CodeBlock text={shownOutput} />
            </Fold>
          )}
        </>
      ) : (
        <>
          {error && <ErrorBlock text={error} />}
          {shownOutput && <CodeBlock text={shownOutput} />}
        </>
      )}
      {children}
    </div>
  )
}

function AttemptLine({ step }: { step: WorkflowRunStep }) {
  const { kind, attempt, status, exit_code, started_at, finished_at, model, stopped, waited } = step
  const state = waited ? 'Asked to wait' : stopped ? 'Needs you' : capitalized(status)
  const tone = waited ? '' : stopped ? 'text-tone-warning' : status === 'failed' ? 'text-tone-danger' : ''
  const parts: [key: string, text: string | null | undefined | false][] = [
    ['kind', attempt > 1 ? `Attempt ${attempt}` : capitalized(kind)],
    ['state', state],
    ['exit', exit_code !== undefined && exit_code !== null && `Exit ${exit_code}`],
    ['duration', runDuration(started_at, finished_at)],
    ['model', model && modelLabel(model)],
  ]
  return (
    <Text as="p" size="sm" tone="muted" tabular breakWords>
      {parts
        .filter(([, text]) => text)
        .map(([key, text], index) => (
          <Fragment key={key}>
            {index > 0 && ' · '}
            <span className={mergeClassNames(key === 'state' && tone)}>{text}</span>
          </Fragment>
        ))}
    </Text>
  )
}

export interface RunStepDetailProps {
  run: WorkflowRun
  step: Pick<WorkflowStep, 'id' | 'kind' | 'description' | 'prompt'>
  /** The run stands at this step until somebody decides. */
  waiting: boolean
  renderAttempt?: (step: WorkflowRunStep) => ReactNode
}

/** What a run did at one step of its workflow. */
export function RunStepDetail({ run, step, waiting, renderAttempt }: RunStepDetailProps) {
  if (waiting && run.status !== 'blocked') {
    const prompt = run.checkpoint?.prompt ?? step.prompt
    return (
      <>
        {prompt && prompt !== stepSummary(step) && <WrappedParagraph text={prompt} />}
        <Text as="p" tone="muted" className="text-ui-compact">
          {run.checkpoint?.kind === 'approval'
            ? 'Waiting for your approval.'
            : 'Waiting for you. Reply in chat to answer it.'}
        </Text>
      </>
    )
  }
  const attempts = run.steps?.filter(({ definition_step_id }) => definition_step_id === step.id) ?? []
  if (attempts.length > 0) return <StepAttempts steps={attempts} renderAttempt={renderAttempt} />
  return (
    <Text as="p" tone="muted" className="text-ui-compact">
      {step.kind === 'approval' || step.kind === 'input'
        ? 'Checkpoints aren’t recorded, so this run’s answer isn’t shown here.'
        : 'This run didn’t reach this step.'}
    </Text>
  )
}

const plainAttempt = (step: WorkflowRunStep) => <RunStepAttempt step={step} />

interface StepAttemptsProps {
  steps: readonly WorkflowRunStep[]
  /** Nothing around the list says which step it is about. */
  named?: boolean
  renderAttempt?: ((step: WorkflowRunStep) => ReactNode) | undefined
}

export function StepAttempts({ steps, named = false, renderAttempt = plainAttempt }: StepAttemptsProps) {
  return (
    <ol className="m-0 flex list-none flex-col gap-3 p-0">
      {steps.map((step) => (
        <li key={step.id} className={longListItem(steps.length)}>
          {named && step.definition_step_id && (
            <Text as="p" weight="medium" breakWords className="text-ui-compact">
              {humanizeStepId(step.definition_step_id)}
            </Text>
          )}
          {renderAttempt(step)}
        </li>
      ))}
    </ol>
  )
}
