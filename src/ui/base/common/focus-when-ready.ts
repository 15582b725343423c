import { focusPlace, isFocusFree } from '../kit/core/focus-place.ts'

const patienceMs = 4000

/** A conversation may stand hidden behind another one that has the same controls. */
export const shownElement = (selector: string): HTMLElement | null =>
  [...document.querySelectorAll<HTMLElement>(selector)].find((element) => element.checkVisibility()) ?? null

const running = new WeakMap<Document, () => void>()

/**
 * Gives the focus to an element that appears a little later, unless the person has moved on by then. Only the latest
 * hand-off of a document counts. Returns the operation that ends it early.
 */
export function focusWhenReady(anchor: Element, findTarget: () => HTMLElement | null): () => void {
  const page = anchor.ownerDocument
  running.get(page)?.()
  let focused: HTMLElement | null = null

  function follow(): void {
    const { activeElement } = page
    if (focused?.isConnected && activeElement !== focused) return stop()
    if (!isFocusFree(page) && activeElement !== anchor && activeElement !== focused) return stop()
    const target = findTarget()
    if (!target) return
    if (target !== activeElement) target.focus()
    if (page.activeElement === target) focused = target
  }

  const changes = new MutationObserver(follow)
  const frame = requestAnimationFrame(follow)
  const timer = setTimeout(stop, patienceMs)
  changes.observe(page.body, {
    childList: true,
    subtree: true,
    attributes: true,
    attributeFilter: ['disabled', 'contenteditable'],
  })

  function stop(): void {
    cancelAnimationFrame(frame)
    clearTimeout(timer)
    changes.disconnect()
    if (running.get(page) === stop) running.delete(page)
  }
  running.set(page, stop)
  return stop
}

/** Gives the focus to what the person came for, whatever was to get it. */
export function focusNow(place: HTMLElement): void {
  running.get(place.ownerDocument)?.()
  focusPlace(place)
}
