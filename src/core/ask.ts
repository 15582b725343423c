export interface PlainQuestion {
  readonly title: string
  readonly message: string
  readonly note: string
  readonly buttons: readonly string[]
  readonly defaultButton: number
  readonly cancelButton: number
}

/** Asks in a window that the main one's page can neither see nor answer. Gives the place of the chosen button. */
export type Ask = (question: PlainQuestion, signal: AbortSignal) => Promise<number>

/** True only for the button that goes on; everything else leaves all as it is. */
export async function agrees(
  ask: Ask,
  { agree, ...question }: Pick<PlainQuestion, 'title' | 'message' | 'note'> & { readonly agree: string },
  signal = new AbortController().signal,
): Promise<boolean> {
  return (await ask({ ...question, buttons: ['Cancel', agree], defaultButton: 0, cancelButton: 0 }, signal)) === 1
}
