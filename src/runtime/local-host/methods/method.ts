import type { LocalHostAnswer, LocalHostMethod } from '#shared/local-agents/methods.ts'
import type { Reader } from '#shared/readers.ts'
import { Refusal } from '../refusal.ts'

export type MethodHandlers = {
  readonly [Name in LocalHostMethod]: (input: unknown) => LocalHostAnswer<Name> | Promise<LocalHostAnswer<Name>>
}

/** Inputs come from the page, so each method takes apart its own. */
export const taking =
  <Input, Answer>(read: Reader<Input>, answer: (input: Input) => Answer) =>
  (input: unknown): Answer => {
    const checked = read(input)
    if (checked === undefined) throw new Refusal('The Local agents do not understand this request')
    return answer(checked)
  }
