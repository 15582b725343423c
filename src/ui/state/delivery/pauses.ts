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
  /** A try begins. News from now on ends the next pause. */
  asks(): void
  /** Without a line, the pause also ends as soon as that is back. */
  wait(isCutOff: boolean): Promise<void>
  /** The service answers again: the next pause is short. */
  beginAnew(): void
  stop(): void
}

type Follow = (listener: () => void) => () => void

export function createPauses(
  clock: Clock,
  {
    signal,
    onNews,
    onLineBack,
  }: {
    readonly signal?: AbortSignal | undefined
    readonly onNews?: Follow | undefined
    readonly onLineBack?: Line['onBack'] | undefined
  },
): Pauses {
  let delay = firstDelay
  let nextRestartAt = -Infinity
  let restartMs = firstRestartMs
  let news = new AbortController()
  const stopNews = onNews?.(() => news.abort())

  const beginAnew = (): boolean => {
    if (delay === firstDelay || clock.now() < nextRestartAt) return false
    nextRestartAt = clock.now() + restartMs
    restartMs = Math.min(restartMs * 2, longestRestartMs)
    delay = firstDelay
    return true
  }

  return {
    asks: () => void (news = new AbortController()),
    beginAnew,
    async wait(isCutOff) {
      const ms = Math.round(jittered(delay, clock))
      delay = Math.min(Math.max(delay * 2, secondDelay), longestDelay)
      const { signal: hasNews } = news
      const back = new AbortController()
      const forget =
        isCutOff &&
        onLineBack?.(() => {
          if (beginAnew()) back.abort()
        })
      try {
        await pause(ms, AbortSignal.any([back.signal, hasNews, ...(signal ? [signal] : [])]), clock)
      } catch {
        signal?.throwIfAborted()
      } finally {
        if (forget) forget()
      }
      if (hasNews.aborted) delay = firstDelay
    },
    stop: () => stopNews?.(),
  }
}
