import { type FormEvent, useState } from 'react'
import { errorText } from '#shared/api-error.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import { Textarea } from '#ui/base/kit/textarea.tsx'
import type { WorkflowRun } from '#ui/state/api/workflow-records.ts'
import { settlePause, type WorkflowAccess } from '../run/run-store.ts'
import { FailureLine } from '../run/text-blocks.tsx'
import { answeredMeanwhileText } from './question-values.ts'

export const maxAnswerLength = 4000

export interface RunAnswerFormProps {
  access: WorkflowAccess
  runId: string
  /** Names the question. Whoever shows the form keys it by this. */
  questionAt: string
  onAnswered: (run: WorkflowRun) => void
}

/** Answers the question of a run that stopped. */
export function RunAnswerForm({ access, runId, questionAt, onAnswered }: RunAnswerFormProps) {
  const [text, setText] = useState('')
  const [sending, setSending] = useState(false)
  const [sent, setSent] = useState<string | null>(null)
  const [error, setError] = useState<string | null>(null)
  if (sent !== null) {
    return (
      <Text as="p" role="status" className="text-ui-compact">
        {sent}
      </Text>
    )
  }
  const answer = text.trim()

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
