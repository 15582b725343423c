/** Callers that arrive while the operation runs share the running one. */
export function singleFlight<T>(operation: () => Promise<T>): () => Promise<T> {
  let running: Promise<T> | null = null
  return () => {
    if (running) return running
    const current = operation().finally(() => {
      if (running === current) running = null
    })
    running = current
    return current
  }
}
