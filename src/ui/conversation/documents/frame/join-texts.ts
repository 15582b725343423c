interface Change {
  readonly start: number
  readonly end: number
  readonly blocks: readonly string[]
}

/** Everything from the first block that changed to the last one. */
function changeOf(base: readonly string[], next: readonly string[]): Change {
  const shorter = Math.min(base.length, next.length)
  let start = 0
  while (start < shorter && base[start] === next[start]) start++
  let kept = 0
  while (kept < shorter - start && base.at(-1 - kept) === next.at(-1 - kept)) kept++
  return { start, end: base.length - kept, blocks: next.slice(start, next.length - kept) }
}

const blocksOf = (markdown: string) => markdown.trimEnd().split('\n\n')

/** The paragraphs in which a text differs from the one before it. */
export const changedText = (before: string, after: string): string =>
  changeOf(blocksOf(before), blocksOf(after)).blocks.join('\n\n')

/** One text with what two people changed in the same one, or null where both changed the same place. */
export function joinTexts(base: string, mine: string, theirs: string): string | null {
  const blocks = blocksOf(base)
  const [first, second] = [changeOf(blocks, blocksOf(mine)), changeOf(blocks, blocksOf(theirs))].toSorted(
    (a, b) => a.start - b.start || a.end - b.end,
  ) as [Change, Change]
  if (first.end > second.start) return null
  return `${[
    ...blocks.slice(0, first.start),
    ...first.blocks,
    ...blocks.slice(first.end, second.start),
    ...second.blocks,
    ...blocks.slice(second.end),
  ].join('\n\n')}\n`
}
