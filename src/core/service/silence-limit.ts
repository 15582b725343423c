import type { Fetch } from './platform-fetch.ts'

export interface SilenceLimit {
  readonly signal: AbortSignal
  /** Every piece of an answer begins the silence anew. */
  heard(fetch: Fetch): Fetch
  end(): void
}

/** For what is large: on a slow line it takes long, and it must not end for that while it still comes. */
export function limitSilence(limitMs: number): SilenceLimit {
  const late = new AbortController()
  const timer = setTimeout(() => late.abort(new DOMException('The answer stopped coming', 'TimeoutError')), limitMs)
  const listen = () =>
    new TransformStream<Uint8Array<ArrayBuffer>, Uint8Array<ArrayBuffer>>({
      transform(piece, passedOn) {
        timer.refresh()
        passedOn.enqueue(piece)
      },
    })
  return {
    signal: late.signal,
    heard: (fetch) => async (address, init) => {
      const answer = await fetch(address, init)
      return answer.body ? new Response(answer.body.pipeThrough(listen()), answer) : answer
    },
    end: () => clearTimeout(timer),
  }
}
