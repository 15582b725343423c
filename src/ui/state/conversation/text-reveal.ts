import type { Clock } from '#shared/clock.ts'
import { firstGraphemes } from '#shared/graphemes.ts'
import { createTimer } from './timer.ts'

export interface TextReveal {
  has(key: string): boolean
  /** What is visible of a text for now. */
  text(key: string, text: string, reveal: boolean): string
  /** Whether every text is wholly visible. */
  isWhole(): boolean
  /** Forgets every text whose key is not in the set. */
  retain(keys: ReadonlySet<string>): void
  resume(): void
  /** Shows every text whole and stops. */
  dispose(): void
}

interface Entry {
  target: string
  visible: string
  /** When the last step was made. */
  at: number
  isRevealing: boolean
  /** Graphemes per millisecond. */
  rate: number
}

const tickMs = 16
const catchUpMs = 800
const slowestRate = 0.1
const longestStepMs = 100
/** A page that was asleep for so long shows everything at once. */
const gapMs = 900

const rateFor = (length: number): number => Math.max(slowestRate, length / catchUpMs)

/** Lets texts appear at a steady pace, though they arrive in bursts. */
export function createTextReveal(
  clock: Clock,
  onTick: (keys: readonly string[]) => void,
  animate: () => boolean,
): TextReveal {
  const entries = new Map<string, Entry>()
  const active = new Set<string>()
  const timer = createTimer(clock)
  let isDisposed = false

  const schedule = (): void => {
    if (active.size > 0 && !isDisposed && !timer.isRunning()) timer.start(tickMs, tick)
  }

  const step = (entry: Entry): void => {
    const now = clock.now()
    const elapsed = Math.max(tickMs, now - entry.at)
    if (!animate() || elapsed >= gapMs) entry.visible = entry.target
    else {
      const count = Math.max(1, Math.ceil(Math.min(elapsed, longestStepMs) * entry.rate))
      entry.visible += firstGraphemes(entry.target.slice(entry.visible.length), count)
    }
    entry.at = now
  }

  const tick = (): void => {
    const stepped = [...active]
    for (const key of stepped) {
      const entry = entries.get(key)!
      step(entry)
      if (entry.visible === entry.target) active.delete(key)
    }
    if (stepped.length > 0) onTick(stepped)
    schedule()
  }

  const update = (entry: Entry, text: string, reveal: boolean): void => {
    const isChanged = text !== entry.target
    if (isChanged && entry.visible === entry.target) entry.at = clock.now()
    const isExtended = !isChanged || text.startsWith(entry.target)
    if (!isExtended || !(reveal || entry.isRevealing) || !animate()) entry.visible = text
    if (isChanged) entry.rate = rateFor(text.length - entry.visible.length)
    entry.target = text
    entry.isRevealing ||= reveal
  }

  return {
    has: (key) => entries.has(key),
    text(key, text, reveal) {
      let entry = entries.get(key)
      if (entry) update(entry, text, reveal)
      else {
        const visible = reveal && animate() ? '' : text
        entry = { target: text, visible, at: clock.now(), isRevealing: reveal, rate: rateFor(text.length) }
        entries.set(key, entry)
      }
      if (entry.visible === entry.target) active.delete(key)
      else active.add(key)
      schedule()
      return entry.visible
    },
    isWhole: () => active.size === 0,
    retain(keys) {
      for (const key of entries.keys()) {
        if (keys.has(key)) continue
        entries.delete(key)
        active.delete(key)
      }
    },
    resume() {
      isDisposed = false
      schedule()
    },
    dispose() {
      isDisposed = true
      timer.stop()
      for (const key of active) {
        const entry = entries.get(key)!
        entry.visible = entry.target
      }
      active.clear()
    },
  }
}
