import { type ReactNode, useMemo } from 'react'
import { formatTimeFromNow } from '#ui/base/common/times.ts'
import { Callout } from '#ui/base/kit/callout.tsx'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { focusOutline } from '#ui/base/kit/core/states.ts'
import { Separator } from '#ui/base/kit/separator.tsx'
import { Skeleton } from '#ui/base/kit/skeleton.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import type { WorkflowDetail, WorkflowRun } from '#ui/state/api/workflow-records.ts'
import { WorkflowDiagram } from '../diagram/workflow-diagram.tsx'
import type { WorkflowStep } from '../model/build-steps.ts'
import { statusesFromFlow } from '../model/run-statuses.ts'
import { stepDescription, stepSummary } from '../model/step-texts.ts'
import { RunStepDetail, StepAttempts } from '../run/step-attempt.tsx'
import { CodeBlock, ErrorBlock, WrappedParagraph } from '../run/text-blocks.tsx'
import { runOriginText } from '../texts/origins.ts'
import { runCostTexts, runNote, runNoteUnlessSleeping, runStatusWords, wakeText } from '../texts/run-texts.ts'
import { runDuration } from '../texts/numbers.ts'
import { modelOf, type WorkflowsState, type WorkflowsStore } from './panel-store.ts'
import { RunStatusIcon } from './run-status-icon.tsx'
import { RunTotalsBlock } from './run-totals.tsx'

const maxRunChips = 8

export const workflowTitle = ({ name }: { name: string }): string => name.replace(/\.quorrel$/, '')

interface WorkflowViewProps {
  store: WorkflowsStore
  state: WorkflowsState
  detail: WorkflowDetail
  now: number
}

/** What stands under the head of a workflow: its picture, with one of its runs drawn on it. */
export function WorkflowView({ store, state, detail, now }: WorkflowViewProps) {
  const { totals, requestedRun, runError, selectedStep } = state
  const model = useMemo(() => modelOf(detail), [detail])
  const run = state.run?.id === requestedRun && state.run?.workflow_path === detail.path ? state.run : null
  const statuses = useMemo(
    () => (run ? statusesFromFlow(run, detail.digest, model.steps) : null),
    [run, detail.digest, model],
  )
  const { description } = detail.definition
  return (
    <>
      {detail.error && <Callout tone="danger" description={detail.error} />}
      {typeof description === 'string' && description && (
        <Text as="p" tone="muted" breakWords className="text-ui-compact">
          {description}
        </Text>
      )}
      {totals && (
        <RunTotalsBlock
          totals={totals.workflows.find(({ workflow_path }) => workflow_path === detail.path)}
          days={totals.days}
          now={now}
        />
      )}
      <Separator />
      <RunChips store={store} state={state} path={detail.path} run={run} now={now} />
      {run && <RunSummary run={run} statuses={statuses} selectedStep={selectedStep} now={now} />}
      {runError && <Callout tone="danger" description={runError} />}
      {requestedRun !== null && !run && !runError && <Skeleton shape="block" height={48} aria-label="Loading run" />}
      {run && !statuses && <UnlinkedSteps run={run} digest={detail.digest} />}
      {(requestedRun === null || statuses) && (
        <WorkflowDiagram
          steps={model.steps}
          statuses={statuses}
          selected={selectedStep}
          onSelect={store.chooseStep}
          renderDetail={(step) =>
            run && statuses ? (
              <RunStepDetail run={run} step={step} waiting={statuses.get(step.id) === 'waiting'} />
            ) : (
              <PlainStepDetail step={step} />
            )
          }
        />
      )}
      {model.truncated && (
        <Text as="p" size="sm" tone="muted">
          Some steps are left out of this flow.
        </Text>
      )}
    </>
  )
}

interface RunChipsProps {
  store: WorkflowsStore
  state: WorkflowsState
  path: string
  run: WorkflowRun | null
  now: number
}

function RunChips({ store, state: { runs, requestedRun, runError }, path, run, now }: RunChipsProps) {
  const recent = runs.filter(({ workflow_path }) => workflow_path === path).slice(0, maxRunChips)
  const isListed = run !== null && recent.some(({ id }) => id === run.id)
  const chips = run && !isListed ? [...recent, run] : recent.map((one) => (one.id === run?.id ? run : one))
  if (chips.length === 0) return null
  return (
    <div role="group" aria-label="Show a run" className="-mx-2 flex flex-wrap gap-0.5">
      <Chip isChosen={requestedRun === null} onClick={() => requestedRun !== null && store.chooseRun(null)}>
        Steps
      </Chip>
      {chips.map((one) => {
        const time = formatTimeFromNow(one.started_at, now) ?? 'Run'
        const isChosen = requestedRun === one.id
        return (
          <Chip
            key={one.id}
            label={`${time}, ${runOriginText(one)}, ${runStatusWords(one)}`}
            isChosen={isChosen}
            onClick={() => {
              if (!isChosen || (runError !== null && !run)) store.chooseRun(one.id)
            }}
          >
            <RunStatusIcon run={one} />
            {time}
          </Chip>
        )
      })}
    </div>
  )
}

interface ChipProps {
  label?: string
  isChosen: boolean
  onClick: () => void
  children: ReactNode
}

const Chip = ({ label, isChosen, onClick, children }: ChipProps) => (
  <button
    type="button"
    aria-label={label}
    aria-pressed={isChosen}
    onClick={onClick}
    className={mergeClassNames(
      'flex h-7 shrink-0 cursor-pointer items-center gap-1 rounded-full px-2.5 text-ui-sm font-medium whitespace-nowrap text-fg-muted transition-colors duration-hover hover:text-fg motion-reduce:transition-none',
      isChosen && 'bg-selected text-fg',
      focusOutline,
    )}
  >
    {children}
  </button>
)

interface RunSummaryProps {
  run: WorkflowRun
  statuses: ReadonlyMap<string, string> | null
  selectedStep: string | null
  now: number
}

function RunSummary({ run, statuses, selectedStep, now }: RunSummaryProps) {
  const isAsleepHere = !statuses || (selectedStep !== null && statuses.get(selectedStep) === 'sleeping')
  const note = isAsleepHere ? runNoteUnlessSleeping(run) : runNote(run)
  const facts = [
    runOriginText(run),
    runDuration(run.started_at, run.finished_at),
    ...runCostTexts(run),
    wakeText(run, now),
  ]
  const isWaitingInStep = statuses !== null && [...statuses.values()].includes('waiting')
  return (
    <div className="flex flex-col gap-2">
      <Text as="p" size="sm" tone="muted" tabular breakWords>
        {facts.filter(Boolean).join(' · ')}
      </Text>
      {note && (note.broken ? <ErrorBlock text={note.text} /> : <WrappedParagraph text={note.text} />)}
      {run.checkpoint && !isWaitingInStep && (
        <>
          <WrappedParagraph text={run.checkpoint.prompt} />
          <Text as="p" tone="muted" className="text-ui-compact">
            Waiting for you. Reply in chat to answer it.
          </Text>
        </>
      )}
    </div>
  )
}

/** The run did not do what the picture shows, or nobody knows which of it. */
function UnlinkedSteps({ run, digest }: { run: WorkflowRun; digest: string | null | undefined }) {
  const isSameVersion = Boolean(digest) && run.workflow_digest === digest
  const notice = !isSameVersion
    ? 'This run used an earlier version of the workflow, so its steps are listed as they ran.'
    : run.flow_steps
      ? 'Some of this run’s steps aren’t drawn on the workflow, so they’re listed as they ran.'
      : 'This run was recorded before steps were linked to the workflow, so they’re listed as they ran.'
  return (
    <div className="flex flex-col gap-3">
      <Text as="p" size="sm" tone="muted">
        {notice}
      </Text>
      <StepAttempts named steps={run.steps ?? []} />
    </div>
  )
}

/** Of steps that have nothing else to tell. Other kinds ask a question. */
const quietNotes = new Map([
  ['approval', 'Waits for your approval.'],
  ['pipeline', 'Runs no command of its own.'],
])

/** What the card of the step does not say itself. */
function PlainStepDetail({ step }: { step: WorkflowStep }) {
  const conditions = stepDescription({ ...step, description: null })
  const prompt = step.prompt === stepSummary(step) ? null : step.prompt
  const isQuiet = !conditions && !prompt && !step.command
  const note = isQuiet ? (quietNotes.get(step.kind) ?? 'Waits for your answer.') : conditions
  return (
    <>
      {note && (
        <Text as="p" tone="muted" breakWords className="text-ui-compact">
          {note}
        </Text>
      )}
      {prompt && <WrappedParagraph text={prompt} />}
      {step.command && <CodeBlock text={step.command} />}
    </>
  )
}
