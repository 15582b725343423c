import { nearView } from '../common/near-view.ts'

const hostSelector = 'a, button, [role="button"]'

export interface AttentionListeners {
  onEnter(event: PointerEvent): void
  onMove?(event: PointerEvent): void
  onLeave?(): void
  onFocus(): void
  onPress(): void
}

/** What the mouse and the keyboard do with the control that an avatar stands in. Returns what ends the listening. */
export function listenForAttention(avatar: HTMLElement, listeners: AttentionListeners): () => void {
  const host = avatar.closest<HTMLElement>(hostSelector) ?? avatar.parentElement
  const listening = new AbortController()
  const options = { signal: listening.signal, passive: true }
  const onMouse = (listener?: (event: PointerEvent) => void) => (event: PointerEvent) => {
    if (event.pointerType === 'mouse') listener?.(event)
  }
  host?.addEventListener('pointerenter', onMouse(listeners.onEnter), options)
  host?.addEventListener('pointermove', onMouse(listeners.onMove), options)
  host?.addEventListener('pointerleave', () => listeners.onLeave?.(), options)
  host?.addEventListener('pointercancel', () => listeners.onLeave?.(), options)
  host?.addEventListener('focusin', () => listeners.onFocus(), options)
  host?.addEventListener('pointerdown', () => listeners.onPress(), options)
  return () => listening.abort()
}

const waiting = new WeakMap<Element, () => void>()

const observer = new IntersectionObserver((entries) => {
  for (const { isIntersecting, target } of entries) {
    if (!isIntersecting) continue
    observer.unobserve(target)
    waiting.get(target)?.()
  }
}, nearView)

const arrived = new Map<Element, () => void>()

function isInView(element: Element): boolean {
  // To measure what the browser leaves out for now would make it lay that out.
  if (!element.checkVisibility({ contentVisibilityAuto: true })) return false
  const { top, bottom } = element.getBoundingClientRect()
  return top < innerHeight && bottom > 0
}

/** All in one go: a picture that is shown between two measurements would cost a layout each time. */
function placeArrived(): void {
  const places = [...arrived].map(([element, show]) => ({ element, show, isSeen: isInView(element) }))
  arrived.clear()
  for (const { element, show, isSeen } of places) {
    if (isSeen) show()
    else {
      waiting.set(element, show)
      observer.observe(element)
    }
  }
}

/** Calls before the next frame for what can be seen, so that nothing flashes, and later for what the reader may scroll to. */
export function whenNearView(element: Element, show: () => void): () => void {
  if (arrived.size === 0) queueMicrotask(placeArrived)
  arrived.set(element, show)
  return () => {
    arrived.delete(element)
    observer.unobserve(element)
  }
}
