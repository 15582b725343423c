import { focusPlace } from '../kit/core/focus-place.ts'

/**
 * When the element that has the focus goes away, such as a row that was removed, the focus moves to what stood around
 * it: the next Tab goes on from there, and keys still reach the pane. Returns the operation that ends it.
 */
export function keepFocusInside(pane: HTMLElement | null): (() => void) | undefined {
  if (!pane) return undefined
  let frame = 0

  const onFocusOut = (event: FocusEvent): void => {
    // Asked now: a moment later, nobody knows any more where the element was.
    const around = event.composedPath().slice(1)
    if (event.relatedTarget) return
    const restore = () => {
      const isGone = !(event.target as Element).isConnected
      if (!isGone || !document.activeElement?.contains(pane)) return
      const place = around.find((element) => element instanceof HTMLElement && pane.contains(element))
      if (place) focusPlace(place as HTMLElement)
    }
    cancelAnimationFrame(frame)
    frame = requestAnimationFrame(() => {
      restore()
      // A dialog around the pane takes what was lost inside it, a frame later.
      frame = requestAnimationFrame(restore)
    })
  }

  pane.addEventListener('focusout', onFocusOut)
  return () => {
    cancelAnimationFrame(frame)
    pane.removeEventListener('focusout', onFocusOut)
  }
}
