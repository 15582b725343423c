import { listenForAttention } from './attention.ts'
import { bodyOf, characterOf } from './drawing.ts'
import { avatarGridSize, type PixelChoice } from './generate.ts'
import { beatMs, subscribeToBeats, subscribeToFrames } from '../common/frame-loop.ts'
import { isLeftAlone } from '../common/left-alone.ts'
import { isPageSeen, onAttentionChange, prefersReducedMotion } from '../common/page-attention.ts'
import { paintPixelAvatar } from './paint.ts'
import {
  type AvatarMotion,
  fitScale,
  type Pose,
  poseAt,
  stillPose,
  type Trick,
  trickLengths,
  workingPose,
} from './pose.ts'

/** Units of the view that the character moves in; its own grid is 32 units wide. */
export const avatarViewSize = 40

export interface PixelAvatarOptions {
  readonly seed: string
  readonly choice?: PixelChoice
  readonly motion?: AvatarMotion
  readonly animated?: boolean
  readonly hoverAnimation?: boolean
}

export interface PixelAvatarHandle {
  playHoverJump(): void
  destroy(): void
}

const hoverTricks: readonly Trick[] = ['happy', 'spin', 'pop', 'dance']
const longestStep = 0.08
/** A resting character is drawn for three depths of a breath only, since it does so all day. */
const breathStep = 0.025
/** All breathe on the same beats: what lies between two characters that change is drawn again with them. */
const breathBeats = 4

const clampGaze = (value: number) => Math.min(1, Math.max(-1, value))

export function startPixelAvatarAnimation(
  canvas: HTMLCanvasElement,
  { seed, choice = {}, motion = 'idle', animated = true, hoverAnimation = true }: PixelAvatarOptions,
): PixelAvatarHandle {
  const record = characterOf(seed, choice)
  const body = bodyOf(record)
  const context = canvas.getContext('2d')
  const frame = new OffscreenCanvas(avatarGridSize, avatarGridSize)
  const frameContext = frame.getContext('2d', { willReadFrequently: true })
  if (!body || !frameContext || !context) return { playHoverJump() {}, destroy() {} }

  let motionClock = 0
  let trick: { readonly name: Trick; clock: number } | null = null
  let nextTrick = 0
  let lastTime: number | null = null
  let pointer: { readonly x: number; readonly y: number } | null = null
  let gaze = { x: 0, y: 0 }
  let isOnScreen = false
  let unsubscribe: (() => void) | null = null
  let isInBeats = false
  let depth = 0
  let shownBreath = ''
  let isBlinking = false
  let paintedFace = ''

  const isStill = () => !animated || prefersReducedMotion()

  function currentPose(): Pose {
    if (isStill()) return stillPose(motion)
    if (trick) return poseAt(trick.name, trick.clock, record.phase)
    if (motion === 'working') return workingPose(motionClock, record.phase)
    return poseAt(motion, motionClock, record.phase)
  }

  function draw(pose: Pose) {
    if (!frameContext || !context || !body) return
    const face = `${pose.mood} ${pose.blink} ${Math.round(2 * gaze.x)} ${Math.round(gaze.y)}`
    if (face !== paintedFace) paintPixelAvatar(frameContext, record, { ...pose, gazeX: gaze.x, gazeY: gaze.y, body })
    paintedFace = face
    const unit = canvas.width / avatarViewSize
    const fit = fitScale(pose)
    context.setTransform(unit, 0, 0, unit, 0, 0)
    context.clearRect(0, 0, avatarViewSize, avatarViewSize)
    context.imageSmoothingEnabled = false
    context.translate(avatarViewSize / 2 + pose.x + 0.6 * gaze.x, avatarViewSize / 2 - pose.lift)
    context.rotate(pose.tilt)
    context.scale(fit * pose.squash, fit / pose.squash)
    context.drawImage(frame, -avatarGridSize / 2, -avatarGridSize / 2)
  }

  function step(time: number) {
    const seconds = lastTime === null ? 0 : Math.min(longestStep, (time - lastTime) / 1000)
    lastTime = time
    motionClock += seconds
    if (trick) {
      trick.clock += seconds
      if (trick.clock >= trickLengths[trick.name]) trick = null
    }
    const pose = currentPose()
    const target = gazeTarget(pose)
    gaze = { x: gaze.x + (target.x - gaze.x) * 0.3, y: gaze.y + (target.y - gaze.y) * 0.3 }
    const isSettled = Math.abs(target.x - gaze.x) < 0.02 && Math.abs(target.y - gaze.y) < 0.02
    if (isSettled) gaze = target
    draw(pose)
    if (!trick && (isSettled || (motion !== 'idle' && !pointer))) goOnInBeats()
  }

  function goOnInBeats() {
    stop()
    isInBeats = true
    unsubscribe = subscribeToBeats(motion === 'idle' ? breathe : goOn)
  }

  function goOn() {
    motionClock += beatMs / 1000
    const pose = currentPose()
    gaze = gazeTarget(pose)
    draw(pose)
  }

  function breathe(beat: number) {
    motionClock += beatMs / 1000
    // Left alone it holds its breath, with open eyes.
    if (isLeftAlone() && !isBlinking) return
    const pose = currentPose()
    isBlinking = pose.blink
    if (beat % breathBeats === 0) depth = Math.round(pose.squash / breathStep)
    const breath = `${depth} ${pose.blink}`
    if (breath !== shownBreath) draw(pose)
    shownBreath = breath
  }

  function gazeTarget(pose: Pose) {
    if (!pointer) return { x: pose.gazeX, y: pose.gazeY }
    const { left, top, width, height } = canvas.getBoundingClientRect()
    if (width === 0 || height === 0) return { x: 0, y: 0 }
    return {
      x: clampGaze((pointer.x - left - width / 2) / width),
      y: clampGaze((pointer.y - top - height / 2) / height),
    }
  }

  function stop() {
    unsubscribe?.()
    unsubscribe = null
    isInBeats = false
    lastTime = null
  }

  function resume() {
    if (isInBeats) stop()
    if (unsubscribe || !isOnScreen || !isPageSeen() || isStill()) return
    unsubscribe = subscribeToFrames(step)
  }

  function repaint() {
    stop()
    if (isStill()) gaze = { x: 0, y: 0 }
    draw(currentPose())
    resume()
  }

  function play(name: Trick) {
    if (trick || isStill() || !isPageSeen()) return
    trick = { name, clock: 0 }
    resume()
  }

  function playHoverJump() {
    if (trick) return
    const name = hoverTricks[nextTrick % hoverTricks.length]
    if (!name) return
    play(name)
    if (trick) nextTrick += 1
  }

  draw(currentPose())
  if (!animated) return { playHoverJump() {}, destroy() {} }

  const follow = (event: PointerEvent) => {
    pointer = { x: event.clientX, y: event.clientY }
    resume()
  }
  const endListening = listenForAttention(canvas, {
    onEnter(event) {
      follow(event)
      if (hoverAnimation) playHoverJump()
    },
    onMove: follow,
    onLeave() {
      pointer = null
      resume()
    },
    onFocus: playHoverJump,
    onPress: () => play('run'),
  })

  const observer = new IntersectionObserver((entries) => {
    isOnScreen = entries.at(-1)?.isIntersecting ?? false
    repaint()
  })
  observer.observe(canvas)
  const endAttention = onAttentionChange(repaint)

  return {
    playHoverJump,
    destroy() {
      endListening()
      observer.disconnect()
      endAttention()
      stop()
    },
  }
}
