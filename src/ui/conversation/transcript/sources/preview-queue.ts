import { isNetworkFailure } from '#bridge/wire.ts'
import { isApiStatus, TavApiError } from '#shared/api-error.ts'
import { type Clock, pause, systemClock } from '#shared/clock.ts'
import { createSlots } from '#shared/slots.ts'

export interface SourcePreview {
  readonly title?: string | null
}

export type FetchSourcePreview = (address: string, signal?: AbortSignal) => Promise<SourcePreview>

const maxRetries = 3
const withFetchSlot = createSlots(2)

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
    try {
      return await withFetchSlot(() => fetch(address, signal), signal)
    } catch (error) {
      const delay = attempt < maxRetries && !signal.aborted ? retryDelay(error, attempt) : null
      if (delay === null) throw error
      await pause(delay, signal, clock)
    }
  }
}
