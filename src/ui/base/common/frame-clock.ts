import { type Clock, systemClock } from '#shared/clock.ts'

/** Lets one frame pass on a display that shows sixty a second: each step has its price, and thirty look as smooth. */
const shortestMs = 20

/** For what is drawn in steps: each wait ends in a frame of the display, so that no step is made that nobody sees. */
export const frameClock: Clock = {
  ...systemClock,
  after(ms, callback) {
    let frame = 0
    const timer = setTimeout(
      () => {
        // A hidden page is given no frames.
        if (document.hidden) callback()
        else frame = requestAnimationFrame(callback)
      },
      Math.max(ms, shortestMs),
    )
    return () => {
      clearTimeout(timer)
      cancelAnimationFrame(frame)
    }
  },
}
