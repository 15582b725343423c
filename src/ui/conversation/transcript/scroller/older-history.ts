import { isUpwardKey } from './follow-end.ts'

/** How near the top the reader has to be, in pixels and in heights of the view. */
const nearTop = (container: HTMLElement) => container.scrollTop <= Math.max(480, container.clientHeight * 2)

/**
 * Calls `load` when the reader goes up and comes near the beginning of what is loaded. It answers whether it began;
 * while it cannot, the reader's wish stands. Returns what stops the watch.
 */
export function watchForOlder(container: HTMLElement, load: () => boolean): () => void {
  const listeners = new AbortController()
  const options = { passive: true, signal: listeners.signal } as const
  let wantsUp = false
  let lastTop = container.scrollTop
  let touchY = 0

  const tryLoad = () => {
    if (wantsUp && nearTop(container) && load()) wantsUp = false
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
