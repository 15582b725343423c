import { type RefObject, useLayoutEffect, useState } from 'react'
import { followPlace } from '#ui/base/common/follow-place.ts'
import type { GridView } from './layout.ts'

/** The view moves in steps, so that most scroll events draw nothing. */
const step = 120

/** Follows whatever scrolls around the grid. `breakpoints`: the widths from which there is one more column. */
export function useGridView(gridRef: RefObject<HTMLElement | null>, breakpoints: readonly number[]): GridView {
  const [view, setView] = useState<GridView>({ columns: 1, top: 0, height: 0 })
  useLayoutEffect(() => {
    const grid = gridRef.current
    if (!grid) return
    const read = () => {
      const { top, width } = grid.getBoundingClientRect()
      const next = {
        columns: 1 + breakpoints.filter((breakpoint) => width >= breakpoint).length,
        top: Math.max(0, Math.floor(-top / step) * step),
        // Also when there is room above the grid: it moves up unseen when what stands there goes.
        height: Math.ceil(innerHeight / step + Number(top < 0)) * step,
      }
      setView((last) =>
        last.columns === next.columns && last.top === next.top && last.height === next.height ? last : next,
      )
    }
    read()
    return followPlace(grid, read)
  }, [gridRef, breakpoints])
  return view
}
