import type { AvatarMood } from './paint.ts'

export interface Pose {
  readonly x: number
  readonly lift: number
  readonly scale: number
  readonly squash: number
  /** In radians. */
  readonly tilt: number
  readonly gazeX: number
  readonly gazeY: number
  readonly blink: boolean
  readonly mood: AvatarMood
}

/** How long each trick lasts, in seconds. */
export const trickLengths = { happy: 1.4, spin: 1.6, run: 2.2, dance: 2, pop: 1.5 }
export type Trick = keyof typeof trickLengths
export type AvatarMotion = 'idle' | 'thinking' | 'working' | Trick

const { sin, cos, abs, max, min, PI } = Math
const restPose: Pose = { x: 0, lift: 0, scale: 1, squash: 1, tilt: 0, gazeX: 0, gazeY: 0, blink: false, mood: 'idle' }

function smoothstep(t: number) {
  const c = min(1, max(0, t))
  return c * c * (3 - 2 * c)
}

export function stillPose(motion: AvatarMotion): Pose {
  return { ...restPose, mood: motion === 'thinking' || motion === 'happy' ? motion : 'idle' }
}

const movements: Record<Exclude<AvatarMotion, 'idle'>, (t: number, phase: number) => Partial<Pose>> = {
  thinking(t, phase) {
    const k = sin((t * PI) / 2)
    return {
      mood: 'thinking',
      tilt: -0.14 + 0.08 * k,
      gazeX: -0.7,
      gazeY: -1,
      lift: 0.6 * (sin(2.4 * t + phase) + 1),
      scale: 0.94 + 0.06 * sin(t * PI),
      squash: 1 - 0.08 * k,
    }
  },
  working(t, phase) {
    const j = sin(10 * t + phase)
    return {
      x: 1.4 * sin(3 * t),
      lift: 2.5 * abs(j),
      squash: 1 + 0.12 * j,
      tilt: 0.16 * sin(5 * t + phase),
      scale: 0.94 + 0.06 * abs(j),
      gazeX: sin(2 * t),
      gazeY: 0.4,
    }
  },
  happy(t) {
    if (t < 0.2) return { mood: 'happy', squash: 1 + 0.25 * sin(((t / 0.2) * PI) / 2) }
    if (t < 1) {
      const part = (t - 0.2) / 0.8
      const q = sin(part * PI)
      return { mood: 'happy', lift: 4 * q, squash: 1 - 0.16 * q, scale: 1 - 0.08 * q, tilt: 0.12 * sin(part * 2 * PI) }
    }
    return { mood: 'happy', squash: 1 + (0.22 * sin(((t - 1) / 0.4) * 2 * PI) * (1.4 - t)) / 0.4 }
  },
  spin(t) {
    const r = max(0, (t - 0.2) / 1.4)
    const n = sin(r * PI)
    return {
      mood: 'happy',
      tilt: t < 0.2 ? -0.25 * smoothstep(t / 0.2) : -0.25 * (1 - smoothstep(4 * r)) + 4 * PI * smoothstep(r),
      lift: 2.5 * n,
      scale: 1 - 0.3 * n,
      squash: 1 - 0.15 * n,
    }
  },
  run(t) {
    let x: number
    if (t < 0.25) x = -2 * smoothstep(t / 0.25)
    else if (t < 0.85) x = -2 + 47 * smoothstep((t - 0.25) / 0.6)
    else if (t < 1.15) x = 45
    else x = 45 * (1 - smoothstep((t - 1.15) / 1.05))
    const e = sin((t / 2.2) * PI)
    const isLeaving = t < 1.15
    return {
      x,
      lift: 2 * abs(sin(30 * t)) * e,
      tilt: (isLeaving ? 0.25 : -0.25) * e,
      squash: 1 + 0.12 * sin(30 * t) * e,
      gazeX: isLeaving ? 1 : -1,
    }
  },
  dance(t) {
    const e = sin((t / 2) * PI)
    const n = sin(4 * PI * t)
    return {
      mood: 'happy',
      x: 2.5 * n * e,
      lift: 3 * abs(n) * e,
      tilt: 0.3 * n * e,
      squash: 1 + 0.14 * n * e,
      scale: 1 - 0.12 * abs(n) * e,
    }
  },
  pop(t) {
    const q = t / 1.5
    return { mood: 'happy', scale: 1 - 0.35 * sin(2 * PI * q), squash: 1 + 0.16 * sin(4 * PI * q) }
  },
}

export const isTrick = (motion: AvatarMotion): motion is Trick => motion in trickLengths

/** Where the character is `t` seconds into a motion. A trick that has ended leaves it breathing. */
export function poseAt(motion: AvatarMotion, t: number, phase: number): Pose {
  const breathing = { ...restPose, squash: 1 + 0.025 * sin(2.4 * t + phase), blink: (t + phase) % 4.3 < 0.13 }
  if (motion === 'idle' || (isTrick(motion) && t >= trickLengths[motion])) return breathing
  return { ...breathing, ...movements[motion](t, phase) }
}

/** The scale at which the turned and squashed character still fits its frame. */
export function fitScale({ x, lift, scale, squash, tilt }: Pose): number {
  const c = abs(cos(tilt))
  const s = abs(sin(tilt))
  const width = 16 * (c * squash + s / squash)
  const height = 16 * (s * squash + c / squash)
  return min(1.1 * scale, (18 - min(abs(x), 3)) / width, (18 - lift) / height)
}

/** In seconds. A trick fits into it. */
const workingRound = 2

/** Work in progress, with a trick now and then, so that a long wait stays alive. */
export function workingPose(t: number, phase: number): Pose {
  const round = Math.floor(t / workingRound) % 8
  if (round !== 3 && round !== 7) return poseAt('working', t, phase)
  return poseAt(round === 3 ? 'spin' : 'happy', t % workingRound, phase)
}
