import { isNetworkFailure } from '#bridge/wire.ts'
import { isApiStatus, TavApiError } from '#shared/api-error.ts'
import { type Clock, pause, systemClock } from '#shared/clock.ts'

export interface SourcePreview {
  readonly title?: string | null
}

export type FetchSourcePreview = (address: string, signal?: AbortSignal) => Promise<SourcePreview>

const maxFetches = 2
const maxRetries = 3

let running = 0
const waiting: (() => void)[] = []

async function takePlace(signal: AbortSignal): Promise<void> {
  signal.throwIfAborted()
  if (running < maxFetches) {
    running++
    return
  }
  await new Promise<void>((resolve, reject) => {
    const enter = () => {
      signal.removeEventListener('abort', leave)
      resolve()
    }
    const leave = () => {
      waiting.splice(waiting.indexOf(enter), 1)
      reject(signal.reason)
    }
    signal.addEventListener('abort', leave, { once: true })
    waiting.push(enter)
  })
}

/** Whoever waits longest takes the place over. */
function leavePlace(): void {
  const next = waiting.shift()
  if (next) next()
  else running--
}

function retryDelay(error: unknown, attempt: number): number | null {
  if (isApiStatus(error, 429)) return 60_000
  const isPassing = error instanceof TavApiError ? error.status >= 500 : isNetworkFailure(error)
  return isPassing ? 2000 * 2 ** attempt : null
}

/** Fetches previews in the order in which they are asked for, two at a time in the whole page. */
export async function fetchPreviewQueued(
  fetch: FetchSourcePreview,
  address: string,
  signal: AbortSignal,
  clock: Clock = systemClock,
): Promise<SourcePreview> {
  for (let attempt = 0; ; attempt++) {
    await takePlace(signal)
    let delay: number | null
    try {
      return await fetch(address, signal)
    } catch (error) {
      delay = attempt < maxRetries && !signal.aborted ? retryDelay(error, attempt) : null
      if (delay === null) throw error
    } finally {
      leavePlace()
    }
    await pause(delay, signal, clock)
  }
}
