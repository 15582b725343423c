import type { WorkflowRun } from '#ui/state/api/workflow-records.ts'
import { runNews, settlePause, type WorkflowAccess } from '../run/run-store.ts'
import { runOriginText } from '../texts/origins.ts'
import { runStatusBadge, runTitle } from '../texts/run-texts.ts'
import { NeedsYouCard } from './needs-you-card.tsx'
import { answeredMeanwhileText, answeredText } from './question-values.ts'

/** Opens the conversation that a run reports to. */
export type OpenRunThread = (conversationId: string, title: string) => void

export interface WaitingRunCardProps {
  access: WorkflowAccess
  run: WorkflowRun
  now: number
  /** The run goes on, or has ended. */
  isOver?: boolean | undefined
  onOpenThread?: OpenRunThread | undefined
  onDismiss?: (() => Promise<unknown>) | undefined
  /** The run goes on with the person's answer. Gets what there is to say about it. */
  onAnswered?: ((text: string) => void) | undefined
}

/** A run that stopped to ask. */
export function WaitingRunCard({ access, run, now, isOver, onOpenThread, onDismiss, onAnswered }: WaitingRunCardProps) {
  const { id, conversation_id, finished_at: askedAt } = run
  const title = runTitle(run)
  return (
    <NeedsYouCard
      id={`${id}:${askedAt}`}
      signIn={access.signIn}
      source={title}
      questions={[
        { id: 'answer', question: run.note || run.error || 'This run is waiting for you.', multiSelect: false },
      ]}
      context={runOriginText(run)}
      askedAt={askedAt}
      now={now}
      canAnswer={run.can_answer && Boolean(askedAt)}
      isOver={isOver}
      onAnswer={async ({ answer: texts = [] }) => {
        const answer = texts.join('\n')
        const questionAt = askedAt ?? ''
        const { now: latest, isConfirmed } = await settlePause(
          access,
          id,
          (current) => current.finished_at === questionAt,
          () => access.api.answerWorkflowRun({ ...access.call, runId: id, answer, questionAt }),
        )
        runNews.set(latest)
        if (!isConfirmed) return `${answeredMeanwhileText(answer)} · ${runStatusBadge(latest).label}`
        const text = answeredText(answer)
        onAnswered?.(text)
        return text
      }}
      onOpen={conversation_id && onOpenThread ? () => onOpenThread(conversation_id, title) : undefined}
      onDismiss={run.can_dismiss ? onDismiss : undefined}
    />
  )
}
