import type { Clock } from '#shared/clock.ts'

export interface TestClock extends Clock {
  /** Lets time pass, and runs what was waiting for it in its order. */
  advance(ms: number): void
  /** The waits that were asked for so far. */
  readonly waits: readonly number[]
}

/** A clock that tests move by hand. */
export function createTestClock(random = 1): TestClock {
  const waiting = new Set<{ at: number; callback: () => void }>()
  const waits: number[] = []
  let now = 1_000_000
  return {
    waits,
    now: () => now,
    random: () => random,
    after(ms, callback) {
      const entry = { at: now + ms, callback }
      waiting.add(entry)
      waits.push(ms)
      return () => void waiting.delete(entry)
    },
    advance(ms) {
      const end = now + ms
      for (;;) {
        const next = [...waiting].filter(({ at }) => at <= end).sort((a, b) => a.at - b.at)[0]
        if (!next) break
        waiting.delete(next)
        now = next.at
        next.callback()
      }
      now = end
    },
  }
}
