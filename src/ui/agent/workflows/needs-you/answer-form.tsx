import { type FormEvent, useState } from 'react'
import { errorText } from '#shared/api-error.ts'
import { useKeptState } from '#ui/base/common/kept-state.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Check } from '#ui/base/kit/icons/registry.ts'
import { Textarea } from '#ui/base/kit/textarea.tsx'
import type { WorkflowRun } from '#ui/state/api/workflow-records.ts'
import { settlePause, type WorkflowAccess } from '../run/run-store.ts'
import { FailureLine } from '../run/text-blocks.tsx'
import { answeredMeanwhileText } from './question-values.ts'
import { SentLine, UnsentAnswer } from './sent-line.tsx'

export const maxAnswerLength = 4000

export interface RunAnswerFormProps {
  access: WorkflowAccess
  runId: string
  /** Names the question. Whoever shows the form keys it by this. */
  questionAt: string
  /** The run waits for no answer any more. */
  isOver: boolean
  onAnswered: (run: WorkflowRun) => void
}

/** Answers the question of a run that stopped. */
export function RunAnswerForm({ access, runId, questionAt, isOver, onAnswered }: RunAnswerFormProps) {
  const [text, setText, forget] = useKeptState(access.signIn, `run-answer:${runId}:${questionAt}`, () => '')
  const [sending, setSending] = useState(false)
  const [sent, setSent] = useState<string | null>(null)
  const [error, setError] = useState<string | null>(null)
  const answer = text.trim()
  if (sent !== null) return <SentLine icon={Check}>{sent}</SentLine>
  if (isOver && !sending) return answer && <UnsentAnswer source="This run" written={answer} />

  async function send(event: FormEvent) {
    event.preventDefault()
    if (sending || !answer) return
    setSending(true)
    setError(null)
    try {
      const { now, isConfirmed } = await settlePause(
        access,
        runId,
        (run) => run.finished_at === questionAt,
        () => access.api.answerWorkflowRun({ ...access.call, runId, answer, questionAt }),
      )
      forget()
      setSent(isConfirmed ? 'Sent. The step is running again with your answer.' : answeredMeanwhileText(answer))
      onAnswered(now)
    } catch (failure) {
      setError(errorText(failure, 'Your answer could not be sent.'))
    }
    setSending(false)
  }

  return (
    <form className="flex flex-col gap-2" onSubmit={(event) => void send(event)}>
      <Textarea
        variant="soft"
        aria-label="Your answer"
        placeholder="Your answer"
        maxLength={maxAnswerLength}
        value={text}
        onValueChange={setText}
      />
      <FailureLine text={error} />
      <Button type="submit" size="compact" disabled={sending || !answer} focusableWhenDisabled className="self-end">
        {sending ? 'Sending…' : 'Send answer'}
      </Button>
    </form>
  )
}
