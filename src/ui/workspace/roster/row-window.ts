import { type RefObject, useLayoutEffect, useState } from 'react'
import { followPlace } from '#ui/base/common/follow-place.ts'

/** Every row is as high as this, in both widths of the sidebar. */
export const rowHeight = 52

/** Rows beyond the edges, so that a quick scroll and the Tab key find them drawn. */
const spareRows = 8
/** The window moves in steps, so that most scroll events draw nothing. */
const step = 4

export interface RowWindow {
  readonly first: number
  readonly last: number
}

/** The rows of a list that are worth drawing when its upper edge stands at `top`. */
function rowsInView(top: number, viewHeight: number): RowWindow {
  const firstVisible = Math.floor(-top / rowHeight / step) * step
  const count = Math.ceil(viewHeight / rowHeight / step) * step
  return { first: Math.max(0, firstVisible - spareRows), last: Math.max(0, firstVisible + count + step + spareRows) }
}

export type RowPiece = { readonly index: number } | { readonly gapBefore: number; readonly rows: number }

/** The rows to draw, in order, with a gap in place of every run that is left out. */
export function piecesOf(count: number, { first, last }: RowWindow, isKept: (index: number) => boolean): RowPiece[] {
  const pieces: RowPiece[] = []
  let next = 0
  const closeGap = (before: number) => {
    if (before > next) pieces.push({ gapBefore: before, rows: before - next })
  }
  for (let index = 0; index < count; index++) {
    if ((index < first || index > last) && !isKept(index)) continue
    closeGap(index)
    pieces.push({ index })
    next = index + 1
  }
  closeGap(count)
  return pieces
}

/** Something always stands above a list that nobody has scrolled yet. */
const firstRowsInView = () => rowsInView(rowHeight, innerHeight)

/** Follows whatever scrolls around the list. */
export function useRowWindow(listRef: RefObject<HTMLElement | null>): RowWindow {
  const [view, setView] = useState(firstRowsInView)
  useLayoutEffect(() => {
    const list = listRef.current
    if (!list) return
    // To measure before the first layout would cost the page one more.
    return followPlace(list, () => {
      const next = rowsInView(list.getBoundingClientRect().top, innerHeight)
      setView((last) => (last.first === next.first && last.last === next.last ? last : next))
    })
  }, [listRef])
  return view
}
