import './pointer.css'
import { prefersReducedMotion } from '#ui/base/common/page-attention.ts'
import { glide, type Point } from './glide.ts'

const easing = 'cubic-bezier(0.22, 1, 0.36, 1)'
const edge = 48

const arrow =
  '<svg width="24" height="24" viewBox="0 0 24 24" aria-hidden="true"><path d="M3 2l7 18 2.6-7.4L20 10z" fill="#fff" stroke="#1c1c1c" stroke-width="1.5" stroke-linejoin="round"/></svg>'

const positionOf = ({ x, y }: Point) => `translate(${x}px, ${y}px)`

const make = (className: string, parent: Element): HTMLElement => {
  const element = document.createElement('div')
  element.className = className
  return parent.appendChild(element)
}

/** A second pointer on the page, which moves by itself and takes no part in anything. */
export interface Pointer {
  readonly isShown: boolean
  appear(at: Point, label: string, signal: AbortSignal): Promise<void>
  moveTo(point: Point, signal: AbortSignal): Promise<void>
  press(signal: AbortSignal): Promise<void>
  /** Draws a ring around the element. */
  ring(element: Element, signal: AbortSignal): Promise<void>
  fadeRing(): void
  hide(durationMs: number): void
  announce(text: string): void
}

export function createPointer(): Pointer {
  const layer = make('guided-cursor', document.body)
  const status = make('sr-only', document.body)
  status.role = 'status'
  layer.ariaHidden = 'true'
  const ring = make('guided-cursor-ring', layer)
  const hand = make('', layer)
  const ripple = make('guided-cursor-ripple', hand)
  const figure = make('', hand)
  figure.innerHTML = arrow
  const badge = make('guided-cursor-label', hand)
  let position: Point | null = null

  /** Ends with the signal; without motion it takes no time. */
  async function animate(
    element: Element,
    frames: Keyframe[],
    options: KeyframeAnimationOptions,
    signal?: AbortSignal,
  ) {
    signal?.throwIfAborted()
    const duration = prefersReducedMotion() ? 0 : options.duration
    const motion = element.animate(frames, { fill: 'forwards', easing, ...options, duration })
    const stop = () => motion.finish()
    signal?.addEventListener('abort', stop)
    await motion.finished.catch(() => undefined)
    signal?.removeEventListener('abort', stop)
    signal?.throwIfAborted()
  }

  const fade = (element: Element, to: number, duration: number, signal?: AbortSignal) =>
    animate(element, [{ opacity: to }], { duration }, signal)

  function place(point: Point): void {
    position = point
    hand.style.transform = positionOf(point)
    badge.toggleAttribute('data-above', point.y > innerHeight - edge)
  }

  return {
    get isShown() {
      return position !== null
    },
    async appear(at, label, signal) {
      badge.textContent = label
      if (position) return
      place(at)
      await fade(hand, 1, 150, signal)
    },
    async moveTo(point, signal) {
      const way = position && !prefersReducedMotion() ? glide(position, point) : null
      place(point)
      if (!way) return
      const frames = way.points.map((each) => ({ transform: positionOf(each) }))
      await animate(hand, frames, { duration: way.durationMs, fill: 'none' }, signal)
    },
    async press(signal) {
      const growing = [
        { transform: 'scale(0.3)', opacity: 0.45 },
        { transform: 'scale(1.6)', opacity: 0 },
      ]
      void animate(ripple, growing, { duration: 420, fill: 'none' }).catch(() => undefined)
      const press = [{ transform: 'scale(1)' }, { transform: 'scale(0.82)' }, { transform: 'scale(1)' }]
      await animate(figure, press, { duration: 220, easing: 'ease-out', fill: 'none' }, signal)
    },
    async ring(element, signal) {
      const { left, top, width, height } = element.getBoundingClientRect()
      Object.assign(ring.style, {
        left: `${left - 6}px`,
        top: `${top - 6}px`,
        width: `${width + 12}px`,
        height: `${height + 12}px`,
      })
      const frames = [
        { opacity: 0, transform: 'scale(1.03)' },
        { opacity: 1, transform: 'scale(1)' },
      ]
      await animate(ring, frames, { duration: 200 }, signal)
    },
    fadeRing: () => void fade(ring, 0, 240),
    hide(duration) {
      position = null
      void fade(hand, 0, duration)
      void fade(ring, 0, duration)
    },
    announce(text) {
      status.textContent = text
    },
  }
}
