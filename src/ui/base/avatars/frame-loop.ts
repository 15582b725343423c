const frameLength = 1000 / 24

type Frame = (time: number) => void

const frames = new Set<Frame>()
let request = 0
let lastRun = 0

function run(time: number) {
  request = requestAnimationFrame(run)
  // The display's own beat is never exact, so a frame that comes a moment early still counts.
  if (time - lastRun < frameLength - 1) return
  lastRun = time
  for (const frame of [...frames]) if (frames.has(frame)) frame(time)
}

/** One loop for every avatar. It stands still while nobody subscribes. */
export function subscribeToFrames(frame: Frame): () => void {
  frames.add(frame)
  if (frames.size === 1) request = requestAnimationFrame(run)
  return () => {
    if (frames.delete(frame) && frames.size === 0) cancelAnimationFrame(request)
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
