export interface Question {
  readonly id: string
  readonly question: string
  readonly options?: readonly { readonly value: string; readonly label: string }[] | undefined
  readonly multiSelect: boolean
}

/** What the person has chosen and written for one question. */
export interface QuestionValue {
  readonly chosen: readonly string[]
  readonly typed: string
}

export type QuestionValues = Readonly<Record<string, QuestionValue>>

const nothing: QuestionValue = { chosen: [], typed: '' }

export const valueOf = (values: QuestionValues, { id }: Question): QuestionValue =>
  Object.hasOwn(values, id) ? values[id]! : nothing

export const withTyped = (values: QuestionValues, question: Question, typed: string): QuestionValues => ({
  ...values,
  [question.id]: { ...valueOf(values, question), typed },
})

/** The typed text stays. */
export function withOption(values: QuestionValues, question: Question, option: string): QuestionValues {
  const value = valueOf(values, question)
  const others = question.multiSelect ? value.chosen.filter((one) => one !== option) : []
  const isRemoved = question.multiSelect && value.chosen.includes(option)
  return { ...values, [question.id]: { ...value, chosen: isRemoved ? others : [...others, option] } }
}

const textsOf = ({ chosen, typed }: QuestionValue): string[] => [
  ...new Set([...chosen, typed].map((text) => text.trim()).filter(Boolean)),
]

export const isComplete = (questions: readonly Question[], values: QuestionValues): boolean =>
  questions.every((question) => textsOf(valueOf(values, question)).length > 0)

export const answersOf = (questions: readonly Question[], values: QuestionValues): Record<string, string[]> =>
  Object.fromEntries(questions.map((question) => [question.id, textsOf(valueOf(values, question))]))

export const answeredText = (answer: string): string => `You answered “${answer}” · Continuing`
/** The question waits no longer, and nobody knows whose answer it was. What the person wrote stays, for them to copy. */
export const answeredMeanwhileText = (answer: string): string =>
  `This was answered meanwhile. Your answer was “${answer}”`
