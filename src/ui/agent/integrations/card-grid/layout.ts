/** The part of a grid that can be seen, measured from the grid's own top. */
export interface GridView {
  readonly columns: number
  readonly top: number
  readonly height: number
}

export interface GridMeasures {
  readonly rowHeight: number
  /** What stands above the cards of a section. */
  readonly headHeight: number
  /** Between two sections. */
  readonly gap: number
}

export interface SectionPlace {
  readonly height: number
  /** The rows that are worth drawing, without the last one. */
  readonly firstRow: number
  readonly endRow: number
}

/** Rows beyond the edges, so that a quick scroll and the Tab key find them drawn. */
const spareRows = 1

/** Where the sections of a long grid stand. All cards are of one height, so nothing has to be measured. */
export function placeSections(
  counts: readonly number[],
  { columns, top, height }: GridView,
  { rowHeight, headHeight, gap }: GridMeasures,
): SectionPlace[] {
  const rowsOf = (count: number) => Math.ceil(count / columns)
  const total = counts.reduce((sum, count) => sum + headHeight + rowsOf(count) * rowHeight + gap, -gap)
  // After a search the grid may end above the place that was scrolled to.
  const viewTop = Math.min(top, Math.max(0, total - height))
  let start = 0
  return counts.map((count) => {
    const rows = rowsOf(count)
    const cardsStart = start + headHeight
    const rowAt = (y: number) => Math.min(rows, Math.max(0, y))
    const firstRow = rowAt(Math.floor((viewTop - cardsStart) / rowHeight) - spareRows)
    const endRow = rowAt(Math.ceil((viewTop + height - cardsStart) / rowHeight) + spareRows)
    start = cardsStart + rows * rowHeight + gap
    return { height: headHeight + rows * rowHeight, firstRow, endRow }
  })
}
