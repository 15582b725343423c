/** Long enough to get hold of. */
const shortestThumb = 16
/** How long the bar stays after the reader's last scroll. */
const lastingMs = 500
/** A busy page hears of the scroll that an input began only after a while. */
const intentMs = 300
/** The next scroll of the same movement. */
const momentMs = 100

/**
 * Moves the thumb of a scroll bar that stands beside `container`. It shows while the mouse is over the view and while
 * the reader scrolls, and costs nothing while it doesn't: an answer that grows moves the view with each of its lines.
 */
export function attachScrollBar(container: HTMLElement, bar: HTMLElement): () => void {
  const thumb = bar.firstElementChild as HTMLElement
  const root = container.parentElement ?? container
  const listeners = new AbortController()
  let isHovered = root.matches(':hover')
  /** Until when a scroll is the reader's. */
  let theirsUntil = -Infinity
  let hideTimer: ReturnType<typeof setTimeout> | undefined
  let frame = 0
  /** Where the thumb was taken hold of. */
  let grip: { readonly y: number; readonly top: number } | null = null

  const measure = () => {
    const hidden = container.scrollHeight - container.clientHeight
    const length = container.clientHeight - 2 * thumb.offsetTop
    const thumbLength = Math.max(shortestThumb, (length * container.clientHeight) / container.scrollHeight)
    return { hidden, thumbLength, way: Math.max(1, length - thumbLength) }
  }
  const draw = () => {
    frame = 0
    const { hidden, thumbLength, way } = measure()
    const place = hidden > 0 ? (way * container.scrollTop) / hidden : 0
    thumb.style.height = `${thumbLength}px`
    thumb.style.translate = `0 ${place}px`
    bar.toggleAttribute('data-needed', hidden > 0)
  }
  const isShown = () => isHovered || grip !== null || hideTimer !== undefined
  const update = () => {
    bar.toggleAttribute('data-shown', isShown())
    if (isShown()) frame ||= requestAnimationFrame(draw)
  }
  const sizes = new ResizeObserver(() => {
    if (isShown()) update()
  })

  const onScroll = () => {
    const now = performance.now()
    if (now < theirsUntil) {
      theirsUntil = Math.max(theirsUntil, now + momentMs)
      clearTimeout(hideTimer)
      hideTimer = setTimeout(() => {
        hideTimer = undefined
        update()
      }, lastingMs)
    }
    if (isShown()) update()
  }
  const hover = ({ type, pointerType }: PointerEvent) => {
    isHovered = type === 'pointerenter' && pointerType !== 'touch'
    update()
  }
  const press = (event: PointerEvent) => {
    if (event.button !== 0) return
    const { hidden, thumbLength, way } = measure()
    if (event.target !== thumb) {
      const above = event.clientY - bar.getBoundingClientRect().top - thumb.offsetTop - thumbLength / 2
      container.scrollTop = (above / way) * hidden
    }
    grip = { y: event.clientY, top: container.scrollTop }
    bar.setPointerCapture(event.pointerId)
    update()
  }
  const drag = ({ clientY }: PointerEvent) => {
    if (!grip) return
    const { hidden, way } = measure()
    container.scrollTop = grip.top + ((clientY - grip.y) / way) * hidden
  }
  const letGo = () => {
    grip = null
    update()
  }

  const options = { passive: true, signal: listeners.signal }
  for (const type of ['wheel', 'touchmove', 'keydown'] as const) {
    root.addEventListener(type, () => (theirsUntil = performance.now() + intentMs), options)
  }
  root.addEventListener('pointerenter', hover, options)
  root.addEventListener('pointerleave', hover, options)
  container.addEventListener('scroll', onScroll, options)
  bar.addEventListener('wheel', ({ deltaY }) => container.scrollBy({ top: deltaY }), options)
  bar.addEventListener('pointerdown', press, options)
  bar.addEventListener('pointermove', drag, options)
  bar.addEventListener('lostpointercapture', letGo, options)
  sizes.observe(container)
  for (const content of container.children) sizes.observe(content)
  update()
  return () => {
    listeners.abort()
    sizes.disconnect()
    clearTimeout(hideTimer)
    cancelAnimationFrame(frame)
  }
}
