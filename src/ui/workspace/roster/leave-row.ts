/** Whoever types on after a click means the conversation: a space would pick up the row instead. */
export function leaveRow(row: HTMLElement): void {
  if (!row.matches(':focus-visible')) row.blur()
}
