import type { ArrangedRow } from './arrange-rows.ts'

/** A stretch of the transcript that is laid out, or left out while it is out of sight, as a whole. */
export interface RowBlock {
  readonly id: string
  readonly rows: readonly ArrangedRow[]
  readonly hasCard: boolean
  readonly isDeferred: boolean
}

interface Cut {
  readonly id: string
  readonly rows: readonly ArrangedRow[]
}

const rowsPerBlock = 150
const alwaysLaidOut = 32

/** The size of a card is hard to guess, and a wrong guess moves what the reader sees. */
const hasCard = ({ row }: ArrangedRow) => row.type === 'message' && row.parts.some(({ type }) => type === 'card')

const isSameList = (before: readonly unknown[], after: readonly unknown[]) =>
  before.length === after.length && before.every((item, index) => item === after[index])

/**
 * Cuts the rows into blocks. A row stays in its block for as long as it is there, whatever comes above or below it:
 * in another one, its view would begin anew.
 */
export function createBlocks(): (rows: readonly ArrangedRow[], isDeferring: boolean) => readonly RowBlock[] {
  const homes = new Map<string, string>()
  let last: readonly RowBlock[] = []
  let count = 0

  /** For each row the block of the first known one from there on. */
  const findHomesAhead = (rows: readonly ArrangedRow[]): (string | undefined)[] => {
    const ahead = Array.from<string | undefined>({ length: rows.length })
    for (let index = rows.length - 1; index >= 0; index--) {
      ahead[index] = homes.get(rows[index]!.row.id) ?? ahead[index + 1]
    }
    return ahead
  }

  /** Cuts what stands in place of some of the blocks. */
  const cut = (rows: readonly ArrangedRow[], replaced: readonly Cut[], isDeferring: boolean): Cut[] => {
    const blocks: { id: string; rows: ArrangedRow[] }[] = []
    const used = new Set<string>()
    let isCardBlock = false
    // When a conversation opens, all but its end can wait.
    const firstBreak = homes.size === 0 && isDeferring ? rows.length - alwaysLaidOut : 0
    const homesAhead = findHomesAhead(rows)
    for (const [index, item] of rows.entries()) {
      const home = homes.get(item.row.id)
      const current = blocks.at(-1)
      const isCard = hasCard(item)
      const fits = current && current.rows.length < rowsPerBlock && isCardBlock === isCard && index !== firstBreak
      // What comes between two rows of a block joins them, or it would tear them apart.
      const staysIn = home ?? homesAhead[index]
      if (current && (staysIn === current.id || (home === undefined && fits))) current.rows.push(item)
      else {
        // A block that was torn apart goes on under another name.
        const blockId = home !== undefined && !used.has(home) ? home : `block-${++count}`
        blocks.push({ id: blockId, rows: [item] })
        used.add(blockId)
        isCardBlock = isCard
      }
    }
    for (const block of replaced) for (const { row } of block.rows) homes.delete(row.id)
    for (const block of blocks) for (const { row } of block.rows) homes.set(row.id, block.id)
    return blocks
  }

  /** Blocks before the first row that came or went stay as they are, so a long conversation is not cut anew. */
  const recut = (rows: readonly ArrangedRow[], isDeferring: boolean): Cut[] => {
    const blocks: Cut[] = []
    let end = 0
    for (const { id, rows: before } of last) {
      const after = rows.slice(end, end + before.length)
      if (after.length < before.length || before.some(({ row }, place) => row.id !== after[place]!.row.id)) break
      blocks.push({ id, rows: after })
      end += before.length
    }
    if (end === rows.length && blocks.length === last.length) return blocks
    // The last of them may take more rows.
    const start = end - (blocks.pop()?.rows.length ?? 0)
    return [...blocks, ...cut(rows.slice(start), last.slice(blocks.length), isDeferring)]
  }

  return (rows, isDeferring) => {
    const earlier = new Map(last.map((block) => [block.id, block]))
    let end = 0
    last = recut(rows, isDeferring).map((block) => {
      end += block.rows.length
      const before = earlier.get(block.id)
      const isSame = before !== undefined && isSameList(before.rows, block.rows)
      const holdsCard = isSame ? before.hasCard : block.rows.some(hasCard)
      const isDeferred = isDeferring && !holdsCard && end <= rows.length - alwaysLaidOut
      if (isSame && before.isDeferred === isDeferred) return before
      return { id: block.id, rows: isSame ? before.rows : block.rows, hasCard: holdsCard, isDeferred }
    })
    return last
  }
}
