/** How far above the end, in pixels, still counts as being at the end. */
const tolerance = 2

/**
 * Keeps the scroll container of `content` at its end while the content grows, as long as it stood there before.
 * A reader who has scrolled up is left in peace. Returns what stops it.
 */
export function followContentEnd(content: HTMLElement | null): (() => void) | undefined {
  const viewport = content?.parentElement
  if (!content || !viewport || typeof ResizeObserver === 'undefined') return undefined
  let height = content.offsetHeight
  const observer = new ResizeObserver(() => {
    const growth = content.offsetHeight - height
    height += growth
    if (growth <= 0) return
    const distance = viewport.scrollHeight - growth - viewport.scrollTop - viewport.clientHeight
    if (distance <= tolerance) viewport.scrollTo({ top: viewport.scrollHeight, behavior: 'instant' })
  })
  observer.observe(content)
  return () => observer.disconnect()
}
