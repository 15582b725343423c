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
    const distance = viewport.scrollHeight - hidden - viewport.scrollTop - room
    if (distance <= tolerance) viewport.scrollTo({ top: viewport.scrollHeight, behavior: 'instant' })
  })
  observer.observe(content)
  observer.observe(viewport)
  return () => observer.disconnect()
}
