import type { BrowserBounds } from '#bridge/records.ts'
import { followPlace } from '#ui/base/common/follow-place.ts'

const hidden: BrowserBounds = { x: 0, y: 0, width: 0, height: 0 }

function rectangleOf(area: Element): BrowserBounds {
  if (document.hidden) return hidden
  const { x, y, width, height } = area.getBoundingClientRect()
  return width > 0 && height > 0 ? { x, y, width, height } : hidden
}

/** Tells where an element stands in the window, now and whenever that may have changed. */
export function followRectangle(area: Element, tell: (bounds: BrowserBounds) => void): () => void {
  let frame = 0
  let last = ''
  const look = () => {
    frame = 0
    const bounds = rectangleOf(area)
    const text = JSON.stringify(bounds)
    if (text === last) return
    last = text
    tell(bounds)
  }
  const lookSoon = () => {
    // Without frames in a hidden window the page would run on.
    if (document.hidden) return look()
    frame ||= requestAnimationFrame(look)
  }
  const stop = followPlace(area, lookSoon)
  const changed = new MutationObserver(lookSoon)
  changed.observe(document.body, { childList: true, subtree: true })
  const moved = ({ target }: Event) => {
    if (target instanceof Node && target.contains(area)) lookSoon()
  }
  addEventListener('transitionend', moved, { capture: true })
  document.addEventListener('visibilitychange', lookSoon)
  look()
  return () => {
    cancelAnimationFrame(frame)
    stop()
    changed.disconnect()
    removeEventListener('transitionend', moved, { capture: true })
    document.removeEventListener('visibilitychange', lookSoon)
  }
}
