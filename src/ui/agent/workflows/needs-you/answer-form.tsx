import { useState } from 'react'
import { useKeptState } from '#ui/base/common/kept-state.ts'
import { useAction } from '#ui/base/common/use-action.ts'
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
  const [sent, setSent] = useState<string | null>(null)
  const { pending, error, run } = useAction()
  const answer = text.trim()
  if (sent !== null) return <SentLine icon={Check}>{sent}</SentLine>
  if (isOver && !pending) return answer && <UnsentAnswer source="This run" written={answer} />

  const send = () =>
    run(async () => {
      const { now, isConfirmed } = await settlePause(
        access,
        runId,
        ({ finished_at }) => finished_at === questionAt,
        () => access.api.answerWorkflowRun({ ...access.call, runId, answer, questionAt }),
      )
      forget()
      setSent(isConfirmed ? 'Sent. The step is running again with your answer.' : answeredMeanwhileText(answer))
      onAnswered(now)
    }, 'Your answer could not be sent.')

  return (
    <form
      className="flex flex-col gap-2"
      onSubmit={(event) => {
        event.preventDefault()
        if (answer) void send()
      }}
    >
      <Textarea
        variant="soft"
        aria-label="Your answer"
        placeholder="Your answer"
        maxLength={maxAnswerLength}
        value={text}
        onValueChange={setText}
      />
      <FailureLine text={error} />
      <Button type="submit" size="compact" disabled={pending || !answer} focusableWhenDisabled className="self-end">
        {pending ? 'Sending…' : 'Send answer'}
      </Button>
    </form>
  )
}
