/** A stretch of the old list, and what stands in its place in the new one. One of them may be empty. */
export interface ChangedRange {
  readonly start: number
  readonly end: number
  readonly nextStart: number
  readonly nextEnd: number
}

/** A table for more entries than that would be slower than what it saves. */
const maxTable = 4_000_000

/** How many entries both lists have in common from each place on. */
function commonLengths(old: readonly string[], next: readonly string[]): Uint32Array {
  const width = next.length + 1
  const lengths = new Uint32Array((old.length + 1) * width)
  for (let i = old.length - 1; i >= 0; i--)
    for (let j = next.length - 1; j >= 0; j--)
      lengths[i * width + j] =
        old[i] === next[j]
          ? lengths[(i + 1) * width + j + 1]! + 1
          : Math.max(lengths[(i + 1) * width + j]!, lengths[i * width + j + 1]!)
  return lengths
}

/** Where two lists differ, in order. */
export function changedRanges(old: readonly string[], next: readonly string[]): readonly ChangedRange[] {
  let start = 0
  while (start < old.length && start < next.length && old[start] === next[start]) start++
  let kept = 0
  while (kept < Math.min(old.length, next.length) - start && old.at(-1 - kept) === next.at(-1 - kept)) kept++
  const [oldEnd, nextEnd] = [old.length - kept, next.length - kept]

  const width = nextEnd - start + 1
  const isTooLarge = width * (oldEnd - start + 1) > maxTable
  const common = isTooLarge ? null : commonLengths(old.slice(start, oldEnd), next.slice(start, nextEnd))
  const commonAt = (i: number, j: number) => common?.[(i - start) * width + j - start] ?? 0
  const ranges: ChangedRange[] = []
  for (let i = start, j = start; i < oldEnd || j < nextEnd; i++, j++) {
    const [from, nextFrom] = [i, j]
    while ((i < oldEnd || j < nextEnd) && (i === oldEnd || j === nextEnd || old[i] !== next[j])) {
      if (j < nextEnd && (i === oldEnd || commonAt(i, j + 1) >= commonAt(i + 1, j))) j++
      else i++
    }
    if (i > from || j > nextFrom) ranges.push({ start: from, end: i, nextStart: nextFrom, nextEnd: j })
  }
  return ranges
}
