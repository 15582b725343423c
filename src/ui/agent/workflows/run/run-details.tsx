import {
  type ReactNode,
  type RefObject,
  useEffect,
  useId,
  useLayoutEffect,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react'
import { prefersReducedMotion } from '#ui/base/common/page-attention.ts'
import { pollWhileVisible } from '#ui/base/common/poll-while-visible.ts'
import { Callout } from '#ui/base/kit/callout.tsx'
import { CollapsiblePanel, CollapsibleRoot } from '#ui/base/kit/collapsible.tsx'
import { Skeleton } from '#ui/base/kit/skeleton.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import type { RunCheckpoint, WorkflowRun } from '#ui/state/api/workflow-records.ts'
import { RunAnswerForm } from '../needs-you/answer-form.tsx'
import { RunApprovalControls } from '../needs-you/approval.tsx'
import { DecisionHistoryView } from '../needs-you/decisions.tsx'
import { runCostTexts, runNote, runNoteUnlessSleeping } from '../texts/run-texts.ts'
import {
  createRunDetails,
  runNews,
  type RunDetails,
  type RunDetailsState,
  shownPause,
  type WorkflowAccess,
} from './run-store.ts'
import { WorkflowRunHeader } from './run-header.tsx'
import { RunNote } from './run-note.tsx'
import { StepAttempts } from './step-attempt.tsx'
import { RunStepView } from './step-view.tsx'

const refreshMs = 10_000

export interface WorkflowRunDetailsProps {
  access: WorkflowAccess
  /** Another record of the same run changes the card; it keeps what is open in it. */
  run: WorkflowRun
  now: number
  /** Begins open, since this whole run is known, and comes into view. */
  isNew?: boolean
  /** No conversation tells here how the run goes on. */
  isAlone?: boolean
  /** Among messages, a mark tells from afar what the card is and whether it waits for the person. */
  hasMark?: boolean
  /** Whether the card was open, for when it gives its place to something else for a while. */
  wasOpenRef?: RefObject<boolean>
  /** Stands under the head. */
  children?: ReactNode
}

/** One run with what it asks, what it used and every step. Whoever shows it keys it by the run's id. */
export function WorkflowRunDetails({
  access,
  run,
  now,
  isNew = false,
  isAlone = false,
  hasMark,
  wasOpenRef,
  children,
}: WorkflowRunDetailsProps) {
  const [details] = useState(() => createRunDetails(access, run, isNew))
  const state = useSyncExternalStore(details.subscribe, details.getSnapshot)
  const card = useRef<HTMLDivElement>(null)
  const waitingSince = answerableSince(state.run)
  /** The question that the run asked last. What became of an answer to it can be read until it asks another one. */
  const [questionAt, setQuestionAt] = useState(waitingSince)
  if (waitingSince !== null && waitingSince !== questionAt) setQuestionAt(waitingSince)
  useEffect(() => details.receive(run), [details, run])
  useEffect(() => details.dispose, [details])
  useEffect(() => {
    if (!isAlone) return
    return runNews.subscribe(() => {
      const news = runNews.getSnapshot()
      if (news?.id === details.getSnapshot().run.id) details.receive(news)
    })
  }, [details, isAlone])
  useEffect(() => {
    if (wasOpenRef?.current) details.setOpen(true)
  }, [details, wasOpenRef])
  const setOpen = (open: boolean) => {
    if (wasOpenRef) wasOpenRef.current = open
    details.setOpen(open)
  }
  const isFollowed = state.open || (isAlone && !state.run.finished_at)
  useEffect(() => {
    if (!isFollowed) return
    // It has just been loaded.
    let isFirst = true
    return pollWhileVisible(async () => {
      if (!isFirst) await details.refresh()
      isFirst = false
    }, refreshMs)
  }, [details, isFollowed])
  useLayoutEffect(() => {
    if (isNew)
      card.current?.scrollIntoView({ block: 'nearest', behavior: prefersReducedMotion() ? 'instant' : 'smooth' })
  }, [isNew])
  return (
    <CollapsibleRoot ref={card} open={state.open} onOpenChange={setOpen} className="flex flex-col">
      <WorkflowRunHeader run={state.run} now={now} hasMark={hasMark} />
      {children && <div className="pt-3">{children}</div>}
      <Pause details={details} state={state} />
      <CollapsiblePanel>
        <div className="flex flex-col gap-3 pt-3">
          <RunContent access={access} details={details} state={state} questionAt={questionAt} />
        </div>
      </CollapsiblePanel>
    </CollapsibleRoot>
  )
}

/** The time by which the question is known that waits for an answer. Null while there is none. */
const answerableSince = ({ can_answer, finished_at }: WorkflowRun): string | null => (can_answer && finished_at) || null

interface PartProps {
  access: WorkflowAccess
  details: RunDetails
  state: RunDetailsState
}

/** What has to be decided stands there, whether or not the card is open. */
function Pause({ details, state }: Omit<PartProps, 'access'>) {
  const { run } = state
  const pause = shownPause(state)
  const { checkpoint } = run
  const promptId = useId()
  if (!checkpoint && !pause) return null
  return (
    <div className="flex flex-col gap-3 pt-3">
      {checkpoint && <CheckpointText checkpoint={checkpoint} promptId={promptId} />}
      {pause && (
        <RunApprovalControls
          key={pause.resumeCount}
          run={run}
          pause={pause}
          promptId={checkpoint ? promptId : undefined}
          error={state.decisionError}
          onDecide={(decision) => void details.decide(pause, decision)}
        />
      )}
    </div>
  )
}

function CheckpointText({
  checkpoint: { prompt, preview },
  promptId,
}: {
  checkpoint: RunCheckpoint
  promptId: string
}) {
  return (
    <>
      <Text id={promptId} as="p" size="body" weight="semibold" breakWords className="whitespace-pre-wrap">
        {prompt}
      </Text>
      {preview && (
        <div className="rounded-lg bg-(--agents-workflow-code) px-3 pt-2 pb-2.5">
          <Text as="div" size="sm" tone="muted">
            Details to review
          </Text>
          <pre
            role="group"
            aria-label="Details to review"
            // It scrolls, so the keyboard has to reach it.
            tabIndex={0}
            className="m-0 mt-1 max-h-80 overflow-y-auto font-mono text-ui-compact wrap-anywhere whitespace-pre-wrap focus-visible:outline-2 focus-visible:outline-focus"
          >
            {preview}
          </pre>
        </div>
      )}
    </>
  )
}

function RunContent({
  access,
  details,
  state: { run, isLoaded, error, retrying },
  questionAt,
}: PartProps & { questionAt: string | null }) {
  const costs = runCostTexts(run)
  const note = error && !isLoaded ? runNote(run) : runNoteUnlessSleeping(run)
  return (
    <>
      {costs.length > 0 && (
        <Text as="p" size="sm" tone="muted" tabular>
          Used {costs.join(' · ')}
        </Text>
      )}
      {note && <RunNote {...note} />}
      {questionAt !== null && (
        <RunAnswerForm
          key={questionAt}
          access={access}
          runId={run.id}
          questionAt={questionAt}
          isOver={answerableSince(run) === null}
          onAnswered={details.settled}
        />
      )}
      {error && <Callout tone="danger" description={error} />}
      {!isLoaded && !error && <Skeleton shape="block" height={72} aria-label="Loading run" />}
      {isLoaded && run.decision_history && (
        <DecisionHistoryView access={access} runId={run.id} history={run.decision_history} />
      )}
      {isLoaded && run.steps && run.steps.length > 0 && (
        <div className="border-s border-line ps-3">
          <StepAttempts
            named
            steps={run.steps}
            renderAttempt={(step) => (
              <RunStepView
                access={access}
                runId={run.id}
                step={step}
                onRetry={step.id === run.retry_step_id ? () => void details.retry() : undefined}
                retrying={retrying}
              />
            )}
          />
        </div>
      )}
    </>
  )
}
