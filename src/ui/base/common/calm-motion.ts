import { beatMs, subscribeToBeats, subscribeToFrames } from './frame-loop.ts'
import { isPageSeen, onAttentionChange } from './page-attention.ts'

type Subscribe = (advance: (ms: number) => void) => () => void

const onBeats: Subscribe = (advance) => subscribeToBeats(() => advance(beatMs))

const onFrames: Subscribe = (advance) => {
  let last: number | null = null
  return subscribeToFrames((time) => {
    if (last !== null) advance(time - last)
    last = time
  })
}

/** Moves animations on in steps, as long as somebody can see one of them. */
function createStepper(subscribe: Subscribe) {
  const taken = new WeakMap<Element, Animation>()
  const moving = new Set<Element>()
  let stop: (() => void) | null = null

  const advance = (ms: number) => {
    for (const element of moving) {
      const animation = taken.get(element)
      // One that has ended would start again.
      if (animation?.playState === 'paused') animation.currentTime = Number(animation.currentTime) + ms
    }
  }
  const update = () => {
    if (moving.size > 0 && isPageSeen()) stop ??= subscribe(advance)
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
      taken.set(element, animation)
      observer.observe(element)
    },
    end() {
      endAttention()
      observer.disconnect()
      moving.clear()
      update()
    },
  }
}

/**
 * While an animation of a style sheet runs, the browser prepares a frame for each refresh of the display, however little
 * changes. These run all day long wherever an agent works, so they go on in steps instead, in the frames that the
 * characters need anyway.
 */
export function calmMotion(): () => void {
  const steppers = new Map([
    ['tui-film', createStepper(onBeats)],
    ['tui-sheen', createStepper(onFrames)],
  ])
  const listening = new AbortController()
  const take = ({ animationName, target }: AnimationEvent) => {
    const stepper = steppers.get(animationName)
    if (!stepper || !(target instanceof Element)) return
    const animation = target
      .getAnimations()
      .find((candidate) => candidate instanceof CSSAnimation && candidate.animationName === animationName)
    if (animation) stepper.take(target, animation)
  }
  document.addEventListener('animationstart', take, { signal: listening.signal })
  return () => {
    listening.abort()
    for (const stepper of steppers.values()) stepper.end()
  }
}
