import { type Clock, systemClock } from '../clock.ts'

export interface StillFramesOptions<Still> {
  /** Null where no picture can be taken now. */
  readonly capture: (isCurrent: () => boolean) => Promise<Still | null>
  readonly deliver: (still: Still, isCurrent: () => boolean) => void
  readonly clock?: Clock
}

export interface StillFrames {
  /** Takes one frame of the stream. Answers whether it has to be drawn. */
  observe(frame: string): boolean
  /** The person touched the page. */
  activity(): void
  /** The picture that stands is not good enough, or there is none: a page that rests sends nothing by itself. */
  refresh(): void
  reset(): void
}

/** At least so long after a change. */
const restMs = 320
/** At least so long after the person did something. */
const calmMs = 700
/** Three changes within this time are motion. A caret blinks twice a second. */
const motionMs = 800

/**
 * Puts a sharp still in the place of a page's stream as soon as the page rests. While the still stands and nobody touches
 * the page, a rare change is not drawn: it would blur the picture for a moment. It brings the next still instead.
 */
export function createStillFrames<Still>({
  capture,
  deliver,
  clock = systemClock,
}: StillFramesOptions<Still>): StillFrames {
  let observed: string | null = null
  /** What was there before. A caret alternates between two pictures, and taking a still may bring another in between. */
  let earlier: readonly (string | null)[] = []
  /** The two latest changes. */
  let changes = [-Infinity, -Infinity] as const
  let activeAt = -Infinity
  let stillAt = -Infinity
  /** The person sees a still. It may be older than the page. */
  let isStillShown = false
  let isStillFresh = false
  let mustRefresh = false
  let isCapturing = false
  let stopTimer: (() => void) | null = null
  let generation = 0

  function cancel(): void {
    generation++
    stopTimer?.()
    stopTimer = null
  }

  function schedule(): void {
    if ((observed === null && !mustRefresh) || isCapturing || stopTimer) return
    stopTimer = clock.after(Math.max(restMs, activeAt + calmMs - clock.now()), () => {
      stopTimer = null
      void take()
    })
  }

  async function take(): Promise<void> {
    const started = generation
    const pictured = observed
    const isCurrent = () => generation === started
    isCapturing = true
    const still = await capture(isCurrent).catch(() => null)
    isCapturing = false
    if (!isCurrent()) return schedule()
    if (still === null) return
    isStillShown = true
    isStillFresh = observed === pictured
    mustRefresh = false
    stillAt = clock.now()
    deliver(still, isCurrent)
    if (!isStillFresh) schedule()
  }

  return {
    observe(frame) {
      const now = clock.now()
      if (frame === observed) {
        const isDue = activeAt > stillAt || now - stillAt >= restMs
        if (isStillFresh && !isCapturing && isDue) {
          cancel()
          schedule()
        }
        return !isStillShown
      }
      const isBlinking = earlier.includes(frame)
      const isMoving = !isBlinking && now - changes[0] < motionMs
      earlier = [observed, ...earlier.slice(0, 2)]
      observed = frame
      changes = [changes[1], now]
      isStillFresh = false
      if (isStillShown && !isMoving && activeAt < stillAt) {
        schedule()
        return false
      }
      isStillShown = false
      // A still that is on its way would come too late again and again.
      if (!isBlinking) cancel()
      schedule()
      return true
    },
    activity() {
      activeAt = clock.now()
      cancel()
      if (!isStillFresh || mustRefresh) schedule()
    },
    refresh() {
      mustRefresh = true
      cancel()
      schedule()
    },
    reset() {
      cancel()
      observed = null
      earlier = []
      changes = [-Infinity, -Infinity]
      activeAt = stillAt = -Infinity
      isStillShown = isStillFresh = mustRefresh = false
    },
  }
}

const maxStillPixels = 3_200_000

/** How much sharper than the page's own pixels a still is taken, for a screen with `ratio` pixels to each of them. */
export function stillFrameScale(width: number, height: number, ratio: number): number {
  const wanted = Number.isFinite(ratio) ? Math.min(2, Math.max(1, ratio)) : 1
  return Math.min(wanted, Math.sqrt(maxStillPixels / (width * height)))
}
