import { useEffect, useMemo, useRef, useState } from 'react'
import type { WorkflowRunPart } from '#shared/records/message-part.ts'
import { isAccessLost } from '#shared/api-error.ts'
import { keepFocusInside } from '#ui/base/common/keep-focus.ts'
import { useMinuteClock } from '#ui/base/common/minute-clock.ts'
import { pollWhileVisible } from '#ui/base/common/poll-while-visible.ts'
import { Check } from '#ui/base/kit/icons/registry.ts'
import { Text } from '#ui/base/kit/text.tsx'
import { useSoughtPlace } from '#ui/conversation/transcript/view/use-sought-place.ts'
import { type WorkflowRun, workflowRun } from '#ui/state/api/workflow-records.ts'
import { SentLine } from '../needs-you/sent-line.tsx'
import { type OpenRunThread, WaitingRunCard } from '../needs-you/waiting-run.tsx'
import { keepEqual, runNews, type WorkflowAccess } from './run-store.ts'
import { WorkflowRunDetails } from './run-details.tsx'

export interface WorkflowRunCardProps {
  access: WorkflowAccess
  part: WorkflowRunPart
  /** The conversation that the card stands in. */
  conversationId: string
  onOpenThread?: OpenRunThread | undefined
}

/** A run in a conversation. Whoever shows it keys it by the run's id. */
export function WorkflowRunCard({ access, part, conversationId, onOpenThread }: WorkflowRunCardProps) {
  const given = useMemo(() => workflowRun(part.run) ?? null, [part.run])
  const found = useMissingRun(access, part.run_id, given !== null)
  const now = useMinuteClock()
  const [answer, setAnswer] = useState<string | null>(null)
  const wasOpenRef = useRef(false)
  const run = given ?? found
  const place = useSoughtPlace(part.run_id)
  const isShown = run !== null
  // What it asks next takes the place of what was answered.
  useEffect(() => (isShown ? keepFocusInside(place.current) : undefined), [place, isShown])
  const asksInWords = Boolean(run?.needs_you && run.finished_at && !(run.can_approve && run.checkpoint))
  /** The run as it asked last. */
  const [asking, setAsking] = useState<WorkflowRun | null>(null)
  if (run && asksInWords && run !== asking) {
    setAsking(run)
    if (run.finished_at !== asking?.finished_at) setAnswer(null)
  }
  useEffect(() => {
    if (run) runNews.set(run)
  }, [run])
  if (!run) {
    return (
      <Text as="p" tone="muted" breakWords className="whitespace-pre-wrap">
        {part.summary}
      </Text>
    )
  }
  const isElsewhere = run.conversation_id && run.conversation_id !== conversationId
  return (
    <div ref={place} className="flex w-full flex-col gap-3">
      {asking && (asksInWords || answer === null) && (
        <WaitingRunCard
          key={asking.finished_at}
          access={access}
          run={asking}
          now={now}
          isOver={!asksInWords}
          onOpenThread={isElsewhere ? onOpenThread : undefined}
          // The run goes on before anybody could read that it was answered.
          onAnswered={setAnswer}
        />
      )}
      {!asksInWords && (
        <div className="w-full rounded-xl border border-line bg-raised px-4 py-3">
          <WorkflowRunDetails access={access} run={run} now={now} hasMark wasOpenRef={wasOpenRef}>
            {answer !== null && run.status === 'running' && <SentLine icon={Check}>{answer}</SentLine>}
          </WorkflowRunDetails>
        </div>
      )}
    </div>
  )
}

const pollMs = 10_000

/** A run that was too long for its message is read by itself, for as long as it goes on. */
function useMissingRun({ api, call }: WorkflowAccess, runId: string, isKnown: boolean): WorkflowRun | null {
  const [run, setRun] = useState<WorkflowRun | null>(null)
  const isOver = isKnown || Boolean(run?.finished_at && !run.needs_you)
  useEffect(() => {
    if (isOver) return
    const stop = pollWhileVisible(async (signal) => {
      try {
        const next = await api.workflowRun({ ...call, runId, signal })
        if (!signal.aborted) setRun((known) => keepEqual(known, next))
      } catch (error) {
        if (isAccessLost(error)) stop()
      }
    }, pollMs)
    return stop
  }, [api, call, runId, isOver])
  return run
}
