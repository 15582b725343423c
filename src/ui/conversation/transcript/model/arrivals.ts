import type { TranscriptRow } from './rows.ts'

type Rows = readonly Pick<TranscriptRow, 'id'>[]

/** Whether two lists show the same conversation. Nearly always its first or last row tells. */
function isContinued(before: Rows, after: Rows): boolean {
  if (after.length > 0 && (before[0]?.id === after[0]?.id || before.at(-1)?.id === after.at(-1)?.id)) return true
  const ids = new Set(before.map(({ id }) => id))
  return after.some(({ id }) => ids.has(id))
}

/**
 * Finds the first of the rows that came after the conversation was opened. Older pages above do not count: they end
 * where a row stands that was there at the beginning.
 */
export function createArrivals(): (rows: Rows, isLoading: boolean) => number {
  let baseline: ReadonlySet<string> | null = null
  let shown: Rows = []

  return (rows, isLoading) => {
    if (isLoading) {
      baseline = null
      return Infinity
    }
    if (!baseline || (rows !== shown && !isContinued(shown, rows))) baseline = new Set(rows.map(({ id }) => id))
    shown = rows
    return rows.findLastIndex(({ id }) => baseline!.has(id)) + 1
  }
}
