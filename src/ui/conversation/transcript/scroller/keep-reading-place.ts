const restMs = 100
/** There may be room between two rows. */
const searchStep = 16

interface Place {
  readonly row: Element
  /** How much of the row lies above the view; below zero, how far below the edge it begins. */
  readonly above: number
  readonly height: number
}

function placeOf(row: Element, container: HTMLElement): Place {
  const { top, height } = row.getBoundingClientRect()
  return { row, above: container.getBoundingClientRect().top - top, height }
}

function rowIn(container: HTMLElement): Element | null {
  const { top, left, width, height } = container.getBoundingClientRect()
  for (let y = 1; y < height; y += searchStep) {
    const row = document.elementFromPoint(left + width / 2, top + y)?.closest('[data-message-id]')
    if (row && container.contains(row)) return row
  }
  return null
}

/**
 * Holds what somebody reads in its place when lines break anew in a narrower or wider view, which the browser does not.
 * Returns what ends it.
 */
export function keepReadingPlace(container: HTMLElement, isAtEnd: () => boolean): () => void {
  let { clientWidth } = container
  let place: Place | null = null
  let timer: ReturnType<typeof setTimeout> | undefined
  let rememberedAt = -Infinity
  /** Where we have put the view last. */
  let heldTop = -1
  const remember = () => {
    // Lines have broken anew, and the view is about to be put right.
    if (container.clientWidth !== clientWidth) return
    rememberedAt = performance.now()
    const row = isAtEnd() ? null : rowIn(container)
    if (place && place.row !== row) sizes.unobserve(place.row)
    place = row && placeOf(row, container)
    if (row) sizes.observe(row)
  }
  const onScroll = () => {
    clearTimeout(timer)
    timer = setTimeout(remember, restMs)
    // While earlier messages are still being drawn, the view has no rest.
    const isDue = performance.now() - rememberedAt > restMs
    if (isDue && container.scrollTop !== heldTop) remember()
  }
  const sizes = new ResizeObserver(() => {
    if (container.clientWidth === clientWidth) {
      // An answer grows while somebody reads its beginning.
      if (place?.row.isConnected) place = placeOf(place.row, container)
      return
    }
    clientWidth = container.clientWidth
    if (clientWidth === 0 || !place?.row.isConnected || isAtEnd()) return
    const { top, height } = place.row.getBoundingClientRect()
    const above = place.above > 0 ? (place.above * height) / place.height : place.above
    container.scrollTop += top + above - container.getBoundingClientRect().top
    heldTop = container.scrollTop
  })
  container.addEventListener('scroll', onScroll, { passive: true })
  sizes.observe(container)
  return () => {
    clearTimeout(timer)
    sizes.disconnect()
    container.removeEventListener('scroll', onScroll)
  }
}
