const frameLength = 1000 / 24

type Frame = (time: number) => void

const frames = new Set<Frame>()
let request = 0
let pause: ReturnType<typeof setTimeout> | undefined

function run(time: number) {
  // To ask for every frame of the display would keep the whole page drawing. The display's own beat is never exact, so
  // the question comes a little early.
  pause = setTimeout(() => (request = requestAnimationFrame(run)), time + frameLength - 8 - performance.now())
  for (const frame of [...frames]) if (frames.has(frame)) frame(time)
}

/** One loop for every avatar. It stands still while nobody subscribes. */
export function subscribeToFrames(frame: Frame): () => void {
  frames.add(frame)
  if (frames.size === 1) request = requestAnimationFrame(run)
  return () => {
    if (!frames.delete(frame) || frames.size > 0) return
    clearTimeout(pause)
    cancelAnimationFrame(request)
  }
}

/** In seconds. Short enough to see every blink. */
export const beatLength = 0.12

const beats = new Set<() => void>()
let timer: ReturnType<typeof setInterval> | undefined

/** For those who only breathe: a few calls a second, without keeping the display's frames going. */
export function subscribeToBeats(beat: () => void): () => void {
  beats.add(beat)
  timer ??= setInterval(() => {
    for (const call of [...beats]) if (beats.has(call)) call()
  }, beatLength * 1000)
  return () => {
    if (!beats.delete(beat) || beats.size > 0) return
    clearInterval(timer)
    timer = undefined
  }
}
