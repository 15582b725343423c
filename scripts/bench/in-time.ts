/** More than a busy machine needs. */
const limitMs = 60_000

/** Waits for something that may never come, and says then what is missing. `signal` ends what looks for it again and again. */
export function inTime<Result>(awaited: string, wait: (signal: AbortSignal) => Promise<Result>): Promise<Result> {
  const signal = AbortSignal.timeout(limitMs)
  const late = new Promise<never>((_, fail) => {
    signal.addEventListener('abort', () => fail(new Error(`Missing after ${limitMs / 1000} seconds: ${awaited}`)))
  })
  return Promise.race([wait(signal), late])
}
