import { isUpwardKey } from './follow-end.ts'

/** How near the top the reader has to be, in pixels and in heights of the view. */
const nearTop = (container: HTMLElement) => container.scrollTop <= Math.max(480, container.clientHeight * 2)

/** Calls `load` when the reader goes up and comes near the beginning of what is loaded. Returns what stops it. */
export function watchForOlder(container: HTMLElement, load: () => void): () => void {
  const listeners = new AbortController()
  const options = { passive: true, signal: listeners.signal } as const
  let wantsUp = false
  let lastTop = container.scrollTop
  let touchY = 0

  const tryLoad = () => {
    if (!wantsUp || !nearTop(container)) return
    wantsUp = false
    load()
  }
  const want = () => {
    wantsUp = true
    tryLoad()
  }

  container.addEventListener(
    'scroll',
    () => {
      const isUp = container.scrollTop < lastTop
      lastTop = container.scrollTop
      if (isUp) tryLoad()
    },
    options,
  )
  container.addEventListener(
    'wheel',
    ({ deltaY }) => {
      if (deltaY < 0) want()
      else if (deltaY > 0) wantsUp = false
    },
    options,
  )
  container.addEventListener(
    'keydown',
    (event) => {
      if (isUpwardKey(event)) want()
    },
    options,
  )
  container.addEventListener('touchstart', ({ touches }) => (touchY = touches[0]?.clientY ?? 0), options)
  container.addEventListener(
    'touchmove',
    ({ touches }) => {
      const y = touches[0]?.clientY ?? touchY
      if (y > touchY) want()
      touchY = y
    },
    options,
  )
  // The scrollbar is drawn beside the container, in the same root.
  const root = container.parentElement ?? container
  root.addEventListener(
    'pointerdown',
    ({ target }) => {
      if (target instanceof Element && target.closest('[data-slot=scroll-area-scrollbar]')) wantsUp = true
    },
    options,
  )
  root.addEventListener('pointercancel', () => (wantsUp = false), options)
  return () => listeners.abort()
}

/**
 * Rows that come in above push what the reader sees down. Below the very top the browser moves the view along; at the
 * top it does not, so there the place is noted before a page is loaded and kept when its rows are there.
 */
export function createTopKeeper() {
  let noted: { element: Element; offset: number } | null = null
  // The end of the row: the time above its message may go when an earlier message stands before it.
  const offsetOf = (element: Element, container: HTMLElement) =>
    element.getBoundingClientRect().bottom + container.scrollTop
  return {
    note(container: HTMLElement): void {
      const element = container.querySelector('[data-message-id]')
      noted = element && { element, offset: offsetOf(element, container) }
    },
    /** Call this right after the rows have changed, before anything is drawn. */
    keep(container: HTMLElement): void {
      if (!noted?.element.isConnected || container.scrollTop > 0) return
      container.scrollTop = offsetOf(noted.element, container) - noted.offset
    },
  }
}

export type TopKeeper = ReturnType<typeof createTopKeeper>
