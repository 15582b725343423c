import { jittered } from '#shared/backoff.ts'
import { type Clock, pause } from '#shared/clock.ts'
import type { Line } from '../api/line.ts'

const firstDelay = 250
const secondDelay = 1000
const longestDelay = 10_000
/** When the pauses may begin anew, and then less and less often: a line can seem to be back and cut every send. */
const firstRestartMs = 5000
const longestRestartMs = 60_000

/** What lies between two tries of a delivery. It gets longer each time. */
export interface Pauses {
  /** Without a line, the pause ends as soon as that is back. */
  wait(isCutOff: boolean): Promise<void>
  /** The service answers again: the next pause is short. */
  beginAnew(): void
}

export function createPauses(
  clock: Clock,
  signal: AbortSignal | undefined,
  onLineBack: Line['onBack'] | undefined,
): Pauses {
  let delay = firstDelay
  let nextRestartAt = -Infinity
  let restartMs = firstRestartMs

  const beginAnew = (): boolean => {
    if (delay === firstDelay || clock.now() < nextRestartAt) return false
    nextRestartAt = clock.now() + restartMs
    restartMs = Math.min(restartMs * 2, longestRestartMs)
    delay = firstDelay
    return true
  }

  return {
    beginAnew,
    async wait(isCutOff) {
      const ms = Math.round(jittered(delay, clock))
      delay = Math.min(Math.max(delay * 2, secondDelay), longestDelay)
      if (!isCutOff || !onLineBack) return pause(ms, signal, clock)
      const back = new AbortController()
      const forget = onLineBack(() => {
        if (beginAnew()) back.abort()
      })
      try {
        await pause(ms, signal ? AbortSignal.any([back.signal, signal]) : back.signal, clock)
      } catch {
        signal?.throwIfAborted()
      } finally {
        forget()
      }
    },
  }
}
