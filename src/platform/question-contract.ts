/** A line that says who or what a question is about. */
export interface QuestionFact {
  readonly label: string
  readonly value: string
  /** Tells apart two that have the same name. */
  readonly id?: string
}

export interface Question {
  /** Of its window. */
  readonly title: string
  readonly message: string
  readonly facts?: readonly QuestionFact[]
  /** What is to be allowed, as it will be carried out. Every button but the one that cancels waits for its end to be seen. */
  readonly command?: string
  readonly note?: string
  /** At most three. */
  readonly buttons: readonly string[]
  /** The place of the one that has the focus. */
  readonly defaultButton: number
  /** The place of the one that Escape, closing the window and the signal stand for. */
  readonly cancelButton: number
}

export interface FormOptions {
  readonly title: string
  readonly width: number
  readonly height: number
  /** Ours alone: nothing from outside may be part of it. */
  readonly markup: string
}

export interface FormWindow {
  /**
   * Runs a function of ours beside the form, which has no script itself. The function may use nothing outside its own
   * body, and what it answers is plain data.
   */
  run<Result>(script: (...args: never[]) => Result, args: readonly unknown[]): Promise<Awaited<Result>>
  close(): void
  /** Also when the person closed it. Rejects when its process died. */
  readonly closed: Promise<void>
}

/**
 * Small windows over the main one, in a process apart from it: whoever has taken over the main window's page can neither
 * see nor answer what is asked here.
 */
export interface Questions {
  /** False without a main window or a display: then whatever is asked counts as cancelled. */
  canAsk(): boolean
  /** Starts ahead what a window here needs. It ends by itself when nobody asks for a while. */
  prepare(): void
  /** The place of the chosen button. */
  ask(question: Question, signal: AbortSignal): Promise<number>
  /** Null where nobody can be asked. */
  openForm(options: FormOptions, signal: AbortSignal): Promise<FormWindow | null>
}
