import { isLeftAlone } from './left-alone.ts'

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

/** One loop for all that moves by script. It stands still while nobody subscribes. */
export function subscribeToFrames(frame: Frame): () => void {
  frames.add(frame)
  if (frames.size === 1) request = requestAnimationFrame(run)
  return () => {
    if (!frames.delete(frame) || frames.size > 0) return
    clearTimeout(pause)
    cancelAnimationFrame(request)
  }
}

/** Short enough to see every blink, and long enough for a working mark to take a second for its eight steps. */
export const beatMs = 125

/** In a window that nobody touches all goes on in slow motion: each frame has its price, however little changes. */
const slowness = 4

type Beat = (count: number) => void

const beats = new Set<Beat>()
let count = 0
let timer: ReturnType<typeof setInterval> | undefined

/**
 * For what changes a few times a second, all day long, without keeping the display's frames going. Whatever changes on a
 * beat shares one frame.
 */
export function subscribeToBeats(beat: Beat): () => void {
  beats.add(beat)
  timer ??= setInterval(() => {
    count += 1
    if (isLeftAlone() && count % slowness > 0) return
    for (const call of [...beats]) if (beats.has(call)) call(count)
  }, beatMs)
  return () => {
    if (!beats.delete(beat) || beats.size > 0) return
    clearInterval(timer)
    timer = undefined
  }
}
