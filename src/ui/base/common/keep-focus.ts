import { focusPlace } from '../kit/core/focus-place.ts'

/** Gives the focus back to a control that was disabled while its work ran, unless the person has left `place`. */
function returnOnceEnabled(control: HTMLElement, place: HTMLElement): void {
  const watcher = new MutationObserver(() => {
    watcher.disconnect()
    if (document.activeElement === place) control.focus({ preventScroll: true })
  })
  watcher.observe(control, { attributeFilter: ['disabled'] })
}

/**
 * When the element that has the focus goes away, such as a row that was removed, or can't have it any more, the focus
 * moves to what stood around it: the next Tab goes on from there, and keys still reach the pane. Returns the operation
 * that ends it.
 */
export function keepFocusInside(pane: HTMLElement | null): (() => void) | undefined {
  if (!pane) return undefined
  let frame = 0

  const onFocusOut = (event: FocusEvent): void => {
    // Asked now: a moment later, nobody knows any more where the element was.
    const around = event.composedPath().slice(1)
    if (event.relatedTarget) return
    const left = event.target as HTMLElement
    const restore = () => {
      const isDisabled = left.matches(':disabled')
      if ((left.isConnected && !isDisabled) || !document.activeElement?.contains(pane)) return
      const place = around.find((element) => element instanceof HTMLElement && pane.contains(element))
      if (!place) return
      focusPlace(place as HTMLElement)
      if (left.isConnected) returnOnceEnabled(left, place as HTMLElement)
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
