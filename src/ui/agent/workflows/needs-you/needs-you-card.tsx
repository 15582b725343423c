import { type FormEvent, type ReactNode, useId, useRef, useState } from 'react'
import { formatShortAge } from '#ui/base/common/times.ts'
import { useKeptState } from '#ui/base/common/kept-state.ts'
import { useAction } from '#ui/base/common/use-action.ts'
import { Button, IconButton } from '#ui/base/kit/button.tsx'
import { ArrowUp, Check, CircleHelp, X } from '#ui/base/kit/icons/registry.ts'
import { Input } from '#ui/base/kit/input.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import { FailureLine } from '../run/text-blocks.tsx'
import { maxAnswerLength } from './answer-form.tsx'
import { focusNeighbourOf, NoticeCard, OpenThreadButton } from './notice-card.tsx'
import {
  answersOf,
  isComplete,
  type Question,
  type QuestionValues,
  valueOf,
  withOption,
  withTyped,
} from './question-values.ts'
import { SentLine, UnsentAnswer } from './sent-line.tsx'

export interface NeedsYouCardProps {
  /** Names what is asked, among everything that anybody asks. */
  id: string
  /** Keeps what the person has begun to answer. */
  signIn: object | undefined
  /** Who asks. */
  source: string
  questions: readonly Question[]
  context?: string | null | undefined
  askedAt?: string | null | undefined
  now: number
  canAnswer: boolean
  /** The question waits no longer. What the person had begun to write stays, for them to copy. */
  isOver?: boolean | undefined
  /** Gives what is said in the place of the question afterwards. `words` are the answers as the person knows them. */
  onAnswer: (answers: Record<string, string[]>, words: string) => Promise<string>
  onOpen?: (() => void) | undefined
  onDismiss?: (() => Promise<unknown>) | undefined
}

/** A question that somebody has to answer before the work goes on. */
export function NeedsYouCard(props: NeedsYouCardProps) {
  const {
    id,
    signIn,
    source,
    questions,
    context,
    askedAt,
    now,
    canAnswer,
    isOver = false,
    onAnswer,
    onOpen,
    onDismiss,
  } = props
  const [values, setValues, forget] = useKeptState<QuestionValues>(signIn, `answer:${id}`, () => ({}))
  const [answered, setAnswered] = useState<string | null>(null)
  const [isDismissed, setIsDismissed] = useState(false)
  const { pending, error, run } = useAction()
  const card = useRef<HTMLElement>(null)
  if (isDismissed) return null
  if (answered !== null) {
    return (
      <div tabIndex={-1} className="flex flex-col items-start outline-none">
        <SentLine icon={Check}>
          <b className="font-medium">{source}</b> · {answered}
        </SentLine>
        {onOpen && <OpenThreadButton onClick={onOpen} />}
      </div>
    )
  }

  if (isOver && !pending) {
    const written = questions.map((question) => valueOf(values, question).typed.trim()).filter(Boolean)
    return written.length > 0 && <UnsentAnswer source={source} written={written.join('\n')} />
  }

  const send = (current: QuestionValues) =>
    run(async () => {
      const answers = answersOf(questions, current)
      setAnswered(await onAnswer(answers, labelsOf(questions, answers)))
      forget()
    }, 'Your answer could not be sent.')
  const dismiss = () =>
    run(async () => {
      const focusNeighbour = focusNeighbourOf(card.current)
      await onDismiss?.()
      setIsDismissed(true)
      focusNeighbour()
    }, 'This could not be dismissed.')

  const [only] = questions
  const isSingle = questions.length === 1
  const canSend = canAnswer && isComplete(questions, values)
  const submit = (event: FormEvent) => {
    event.preventDefault()
    if (canSend) void send(values)
  }
  return (
    <NoticeCard
      ref={card}
      label={`${source} needs you`}
      icon={CircleHelp}
      tone="warning"
      head="Needs you"
      source={source}
      age={formatShortAge(askedAt, now)}
      action={
        onDismiss && (
          <IconButton
            icon={X}
            size="compact"
            label={`Dismiss ${source}`}
            disabled={pending}
            data-one-by-one
            onClick={() => void dismiss()}
          />
        )
      }
    >
      <form className="flex flex-col gap-3" onSubmit={submit}>
        {questions.map((question) => (
          <QuestionField
            key={question.id}
            question={question}
            isSingle={isSingle}
            canAnswer={canAnswer}
            disabled={pending}
            values={values}
            onChange={setValues}
            onAnswer={(option) => void send(withOption({}, question, option))}
          >
            {isSingle && context && (
              <Text as="p" size="sm" tone="muted" breakWords>
                {context}
              </Text>
            )}
          </QuestionField>
        ))}
        {canAnswer ? (
          <div className="flex items-center justify-end gap-2">
            {isSingle && only && (
              <AnswerInput
                label={`Your answer to ${only.question}`}
                placeholder={`Reply to ${source}…`}
                value={valueOf(values, only).typed}
                onChange={(text) => setValues(withTyped(values, only, text))}
              />
            )}
            <IconButton
              type="submit"
              variant="ink"
              icon={ArrowUp}
              label={pending ? 'Sending answer' : 'Send answer'}
              disabled={pending || !canSend}
              className="rounded-full"
            />
          </div>
        ) : (
          <Text as="p" tone="muted" className="text-ui-compact">
            You can’t answer this here.
          </Text>
        )}
      </form>
      <FailureLine text={error} />
      {onOpen && <OpenThreadButton onClick={onOpen} />}
    </NoticeCard>
  )
}

/** The person knows options by their labels. */
function labelsOf(questions: readonly Question[], answers: Record<string, string[]>): string {
  return questions
    .flatMap(({ id, options }) =>
      (answers[id] ?? []).map((text) => options?.find(({ value }) => value === text)?.label ?? text),
    )
    .join(', ')
}

interface QuestionFieldProps {
  question: Question
  isSingle: boolean
  canAnswer: boolean
  disabled: boolean
  values: QuestionValues
  onChange: (values: QuestionValues) => void
  /** Sends the option at once. */
  onAnswer: (option: string) => void
  children: ReactNode
}

function QuestionField(props: QuestionFieldProps) {
  const { question, isSingle, canAnswer, disabled, values, onChange, onAnswer, children } = props
  const { chosen, typed } = valueOf(values, question)
  const isAnsweredAtOnce = isSingle && !question.multiSelect
  const questionId = useId()
  return (
    <div className="flex flex-col gap-2">
      <div>
        <Text
          id={questionId}
          as="p"
          size={isSingle ? 'body' : 'md'}
          breakWords
          className="text-pretty whitespace-pre-wrap"
        >
          {question.question}
        </Text>
        {children}
      </div>
      {canAnswer && question.options && question.options.length > 0 && (
        <div className="flex flex-wrap gap-1.5">
          {question.options.map(({ value, label }) => {
            const isChosen = chosen.includes(value)
            return (
              <Button
                key={value}
                variant={isChosen ? 'primary' : 'outline'}
                size="compact"
                shape="pill"
                multiline
                disabled={disabled}
                aria-pressed={isAnsweredAtOnce ? undefined : isChosen}
                aria-describedby={questionId}
                onClick={() => (isAnsweredAtOnce ? onAnswer(value) : onChange(withOption(values, question, value)))}
              >
                {label}
              </Button>
            )
          })}
        </div>
      )}
      {canAnswer && !isSingle && (
        <AnswerInput
          label={`Your answer to ${question.question}`}
          placeholder="Your answer…"
          value={typed}
          onChange={(text) => onChange(withTyped(values, question, text))}
        />
      )}
    </div>
  )
}

interface AnswerInputProps {
  label: string
  placeholder: string
  value: string
  onChange: (value: string) => void
}

const AnswerInput = ({ label, placeholder, value, onChange }: AnswerInputProps) => (
  <Input
    aria-label={label}
    placeholder={placeholder}
    maxLength={maxAnswerLength}
    value={value}
    onValueChange={onChange}
    className="flex-1 rounded-full"
  />
)
