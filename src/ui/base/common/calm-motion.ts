import { beatMs, subscribeToBeats } from './frame-loop.ts'
import { isPageSeen, onAttentionChange } from './page-attention.ts'

/** Moves animations on in steps, as long as somebody can see one of them. */
function createStepper() {
  // To ask an animation for its time or state makes the browser compute all styles that wait for it.
  const taken = new WeakMap<Element, { readonly animation: Animation; readonly length: number; time: number }>()
  const moving = new Set<Element>()
  let stop: (() => void) | null = null

  const advance = () => {
    for (const element of moving) {
      const step = taken.get(element)
      // One that has gone tells nobody.
      if (!step || !element.isConnected) continue
      // Always within the first round: the browser draws one more frame to tell that another begins.
      step.time = (step.time + beatMs) % step.length
      step.animation.currentTime = step.time
    }
  }
  const update = () => {
    if (moving.size > 0 && isPageSeen()) stop ??= subscribeToBeats(advance)
    else {
      stop?.()
      stop = null
    }
  }
  // An element that has gone, or is not shown, is out of sight too.
  const observer = new IntersectionObserver((entries) => {
    for (const { isIntersecting, target } of entries) {
      if (isIntersecting) moving.add(target)
      else moving.delete(target)
    }
    update()
  })
  const endAttention = onAttentionChange(update)

  return {
    take(element: Element, animation: Animation) {
      animation.pause()
      const length = Number(animation.effect?.getComputedTiming().duration)
      taken.set(element, { animation, length, time: Number(animation.currentTime) })
      observer.observe(element)
    },
    drop(element: Element) {
      if (taken.delete(element)) observer.unobserve(element)
      if (moving.delete(element)) update()
    },
    end() {
      endAttention()
      observer.disconnect()
      moving.clear()
      update()
    },
  }
}

const calmed = new Set(['tui-film', 'tui-turn', 'tui-sheen', 'live-dot'])

/**
 * While an animation of a style sheet runs, the browser prepares a frame for each refresh of the display, however little
 * changes. These run all day long wherever an agent works, so they go on in steps instead, in the frames that the
 * characters need anyway.
 */
export function calmMotion(): () => void {
  const stepper = createStepper()
  const listening = new AbortController()
  const take = ({ animationName, target }: AnimationEvent) => {
    if (!calmed.has(animationName) || !(target instanceof Element)) return
    const animation = target
      .getAnimations()
      .find((candidate) => candidate instanceof CSSAnimation && candidate.animationName === animationName)
    if (animation) stepper.take(target, animation)
  }
  const drop = ({ animationName, target }: AnimationEvent) => {
    if (calmed.has(animationName)) stepper.drop(target as Element)
  }
  document.addEventListener('animationstart', take, { signal: listening.signal })
  document.addEventListener('animationcancel', drop, { signal: listening.signal })
  return () => {
    listening.abort()
    stepper.end()
  }
}
