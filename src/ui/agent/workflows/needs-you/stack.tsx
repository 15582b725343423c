import { useMemo, useState, useSyncExternalStore } from 'react'
import { useMinuteClock } from '#ui/base/common/minute-clock.ts'
import type { WorkflowRun } from '#ui/state/api/workflow-records.ts'
import type { ConversationClient, ConversationRecord } from '#ui/state/conversation/types.ts'
import type { WorkflowAccess } from '../run/run-store.ts'
import { sendOrRead } from '../run/send-or-read.ts'
import { NeedsYouCard } from './needs-you-card.tsx'
import { answeredMeanwhileText, answeredText } from './question-values.ts'
import { StoppedRunNotice } from './stopped-run.tsx'
import { type OpenRunThread, WaitingRunCard } from './waiting-run.tsx'
import { createWaitingStore, type WaitingEntry } from './waiting-store.ts'

interface CardProps {
  access: WorkflowAccess
  conversationId: string
  agentName: string
  onOpenThread?: OpenRunThread | undefined
}

export interface NeedsYouStackProps extends CardProps {
  conversation: ConversationClient
}

/** Everything in a conversation that waits for the person and that no message shows. */
export function NeedsYouStack({ conversation, ...card }: NeedsYouStackProps) {
  const store = useMemo(() => createWaitingStore(conversation), [conversation])
  const waiting = useSyncExternalStore(store.subscribe, store.getSnapshot)
  const [dismissed, setDismissed] = useState<ReadonlySet<string>>(new Set())
  const now = useMinuteClock()
  const entries = waiting.filter(({ key }) => !dismissed.has(key))
  if (entries.length === 0) return null
  return (
    <div className="flex flex-col gap-3 empty:hidden">
      {entries.map((entry) => (
        <EntryCard
          key={entry.key}
          {...card}
          entry={entry}
          now={now}
          onDismissed={() => setDismissed((keys) => new Set(keys).add(entry.key))}
        />
      ))}
    </div>
  )
}

interface EntryCardProps extends CardProps {
  entry: WaitingEntry
  now: number
  onDismissed: () => void
}

function EntryCard(props: EntryCardProps) {
  const { access, entry, conversationId, agentName, now, onOpenThread, onDismissed } = props
  const { api, call } = access
  const { isOver } = entry
  /** A run that reports here has no other thread to open. */
  const openerOf = (run: WorkflowRun) => (run.conversation_id === conversationId ? undefined : onOpenThread)
  if (entry.type === 'run') {
    const { run } = entry
    return (
      <WaitingRunCard
        {...{ access, run, now, isOver }}
        onOpenThread={openerOf(run)}
        onDismiss={() => api.dismissWorkflowRun({ ...call, runId: run.id, questionAt: run.finished_at! })}
      />
    )
  }
  if (entry.type === 'stopped') {
    return (
      <StoppedRunNotice
        now={now}
        notice={entry.notice}
        onOpenThread={openerOf(entry.notice.run)}
        onDismiss={async () => {
          await api.dismissWorkflowRunStop({ ...call, runId: entry.notice.run.id })
          onDismissed()
        }}
      />
    )
  }
  const { id, questions, can_answer } = entry.question
  return (
    <NeedsYouCard
      id={id}
      signIn={access.signIn}
      source={agentName}
      questions={questions.map(({ multi_select, ...question }) => ({
        ...question,
        multiSelect: multi_select === true,
      }))}
      now={now}
      canAnswer={can_answer === true}
      isOver={isOver}
      onAnswer={async (answers, words) => {
        const { isConfirmed } = await sendOrRead<ConversationRecord | null>(
          async () => {
            await api.answerQuestion({ ...call, conversationId, questionId: id, answers })
            return null
          },
          () => api.read({ ...call, conversationId }),
          (record) => record?.pending_question?.id === id,
        )
        return isConfirmed ? answeredText(words) : answeredMeanwhileText(words)
      }}
    />
  )
}
