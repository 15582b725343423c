import type { Clock } from '#shared/clock.ts'

/** One wait at a time; starting again replaces it. */
export interface Timer {
  start(ms: number, callback: () => void): void
  stop(): void
  isRunning(): boolean
}

export function createTimer(clock: Clock): Timer {
  let cancel: (() => void) | null = null
  const stop = (): void => {
    cancel?.()
    cancel = null
  }
  return {
    start(ms, callback) {
      stop()
      cancel = clock.after(ms, () => {
        cancel = null
        callback()
      })
    },
    stop,
    isRunning: () => cancel !== null,
  }
}
