import type { Question, Questions } from '#platform/contract.ts'

/** Asks in a window that the main one's page can neither see nor answer. Gives the place of the chosen button. */
export type Ask = Questions['ask']

/** True only for the button that goes on; everything else leaves all as it is. */
export async function agrees(
  ask: Ask,
  { agree, ...question }: Pick<Question, 'title' | 'message' | 'note'> & { readonly agree: string },
  signal = new AbortController().signal,
): Promise<boolean> {
  return (await ask({ ...question, buttons: ['Cancel', agree], defaultButton: 0, cancelButton: 0 }, signal)) === 1
}
