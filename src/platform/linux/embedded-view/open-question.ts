import type { Question, QuestionAnswer } from './page-scripts/stage-types.ts'

/** What a web page asks, for as long as it waits for the answer. */
export interface OpenQuestion {
  isOpen(): boolean
  /** Null when nobody can see the page. */
  ask(question: Question): Promise<QuestionAnswer | null>
  /** The page stands in the window again. */
  pageShown(): void
  /** The page has gone on without an answer. */
  end(): void
}

/** `show` puts a question over the page. Another page that takes the place puts it off until this one is back. */
export function createOpenQuestion(show: (question: Question) => Promise<QuestionAnswer | null>): OpenQuestion {
  let current: object | null = null
  let goOn: (() => void) | null = null
  return {
    isOpen: () => current !== null,
    async ask(question) {
      const asked = (current = {})
      try {
        for (;;) {
          const answer = await show(question)
          if (answer?.isAccepted !== null) return answer ?? null
          const { fields } = question
          question = { ...question, fields: fields.map((field, at) => ({ ...field, value: answer.values[at] ?? '' })) }
          if (current === asked) await new Promise<void>((resolve) => (goOn = resolve))
          if (current !== asked) return null
        }
      } finally {
        if (current === asked) current = null
      }
    },
    pageShown() {
      goOn?.()
      goOn = null
    },
    end() {
      current = null
      this.pageShown()
    },
  }
}
