import type { ArrangedRow } from './arrange-rows.ts'
import type { RowBlock } from './blocks.ts'

/** What a row takes at least, in pixels: rather too many rows are taken for a view than too few. */
const lineHeight = 24
const gap = 12
const bubblePadding = 16
/** Longer code scrolls in a frame of its own. */
const mostLines = 12

function textHeight(text: string): number {
  const lines = text.split('\n')
  const blank = lines.filter((line) => line.trim() === '').length
  return Math.min(lines.length - blank, mostLines) * lineHeight + Math.min(blank, mostLines) * gap
}

function leastHeight({ row, startsRun }: ArrangedRow): number {
  if (row.type === 'continuation') return 0
  const name = startsRun ? gap + lineHeight : 0
  if (row.type !== 'message' || row.message.thread_messages) return name + lineHeight
  const frame = gap + (row.message.role === 'user' ? bubblePadding : name)
  return row.parts.reduce((sum, part) => sum + (part.type === 'text' ? textHeight(part.text) : 0), frame)
}

/** The end of the transcript, as much of it as fills a view of this height. */
export function newestRows(blocks: readonly RowBlock[], height: number): readonly RowBlock[] {
  let left = height
  const newest: RowBlock[] = []
  for (const block of blocks.toReversed()) {
    if (left <= 0) break
    const first = block.rows.findLastIndex((item) => (left -= leastHeight(item)) <= 0)
    newest.unshift(first > 0 ? { ...block, rows: block.rows.slice(first) } : block)
  }
  return newest
}
