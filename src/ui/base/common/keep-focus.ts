import { focusPlace } from '../kit/core/focus-place.ts'

/**
 * When the element that has the focus goes away, such as a row that was removed, the focus moves to what stood around
 * it: the next Tab goes on from there, and keys still reach the pane. Returns the operation that ends it.
 */
export function keepFocusInside(pane: HTMLElement): () => void {
  let frame = 0

  function onFocusOut(event: FocusEvent): void {
    // Asked now: a moment later, nobody knows any more where the element was.
    const around = event.composedPath().slice(1)
    if (event.relatedTarget) return
    cancelAnimationFrame(frame)
    frame = requestAnimationFrame(() => {
      const isGone = !(event.target as Element).isConnected
      if (!isGone || document.activeElement !== document.body) return
      const place = around.find((element) => element instanceof HTMLElement && pane.contains(element))
      if (place) focusPlace(place as HTMLElement)
    })
  }

  pane.addEventListener('focusout', onFocusOut)
  return () => {
    cancelAnimationFrame(frame)
    pane.removeEventListener('focusout', onFocusOut)
  }
}
