import { useState } from 'react'
import { clampWidth, type Pane, paneElementIds, type PaneWidths, paneWidthLimits } from './pane-limits.ts'

/**
 * A pane that takes the place of another takes its width too, so that the conversation beside them does not move. It lasts
 * until the pane goes, or the person gives it a width of its own.
 */
export function useBorrowedWidth(shown: Pane | null, saved: PaneWidths): PaneWidths {
  const savedWidth = shown ? saved[shown] : undefined
  const [state, setState] = useState<{ shown: Pane | null; savedWidth?: number | undefined; borrowed?: number }>({
    shown,
    savedWidth,
  })
  if (state.shown !== shown) {
    // The one that goes still stands.
    const last = state.shown && document.getElementById(paneElementIds[state.shown])
    const width = last && !last.matches('[data-expanded]') ? last.offsetWidth : 0
    setState({ shown, savedWidth, ...(shown && width > 0 && { borrowed: clampWidth(width, paneWidthLimits[shown]) }) })
  } else if (state.savedWidth !== savedWidth) setState({ shown, savedWidth })
  return shown && state.shown === shown && state.borrowed !== undefined ? { [shown]: state.borrowed } : {}
}
