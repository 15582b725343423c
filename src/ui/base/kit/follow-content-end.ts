/** How far above the end, in pixels, still counts as being at the end. */
const tolerance = 2

/**
 * Keeps the scroll container of `content` at its end while the content grows or its own room shrinks, as long as it
 * stood there before. A reader who has scrolled up is left in peace. Returns what stops it.
 */
export function followContentEnd(content: HTMLElement | null): (() => void) | undefined {
  const viewport = content?.parentElement
  if (!content || !viewport || typeof ResizeObserver === 'undefined') return undefined
  let height = content.offsetHeight
  let room = viewport.clientHeight
  const observer = new ResizeObserver(() => {
    const hidden = content.offsetHeight - height + room - viewport.clientHeight
    height = content.offsetHeight
    room = viewport.clientHeight
    if (hidden <= 0) return
    const lastEnd = Math.max(0, viewport.scrollHeight - hidden - room)
    // A view below it was moved along with what came in above, so that the reader keeps the place.
    const stoodAtEnd = Math.abs(lastEnd - viewport.scrollTop) <= tolerance
    if (stoodAtEnd) viewport.scrollTo({ top: viewport.scrollHeight, behavior: 'instant' })
  })
  observer.observe(content)
  observer.observe(viewport)
  return () => observer.disconnect()
}
