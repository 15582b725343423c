export interface SilenceLimit {
  readonly signal: AbortSignal
  /** The same answer, of which every piece begins the silence anew. */
  heard(answer: Response): Response
  end(): void
}

/** For what may take long: a large file on a slow line, or a model at work. It must not end while it still comes. */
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
    heard: (answer) => (answer.body ? new Response(answer.body.pipeThrough(listen()), answer) : answer),
    end: () => clearTimeout(timer),
  }
}
