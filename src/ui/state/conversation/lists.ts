export interface ChangedRange {
  readonly start: number
  readonly endBefore: number
  readonly endAfter: number
}

/** Where two lists differ: what stands before `start` and from their ends on is the same. */
export function changedRange<T>(before: readonly T[], after: readonly T[]): ChangedRange {
  const shared = Math.min(before.length, after.length)
  let start = 0
  while (start < shared && before[start] === after[start]) start++
  let endBefore = before.length
  let endAfter = after.length
  while (endBefore > start && endAfter > start && before[endBefore - 1] === after[endAfter - 1]) {
    endBefore--
    endAfter--
  }
  return { start, endBefore, endAfter }
}

/** The list with the items of a range replaced. */
export function replaceRange<T>(
  list: readonly T[],
  { start, endBefore }: Pick<ChangedRange, 'start' | 'endBefore'>,
  items: readonly T[],
): T[] {
  return list.toSpliced(start, endBefore - start, ...items)
}

/** The earlier object when the next one has the same members, so that whoever compares identities sees no change. */
export function keepIfSame<T extends object>(earlier: T | null | undefined, next: T): T {
  if (!earlier) return next
  const names = Object.keys(next) as (keyof T)[]
  return names.length === Object.keys(earlier).length && names.every((name) => Object.is(earlier[name], next[name]))
    ? earlier
    : next
}
