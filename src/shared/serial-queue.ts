/** Runs steps one after another. A failed step fails its caller only. */
export interface SerialQueue {
  run<T>(step: () => T | Promise<T>): Promise<T>
  /** Settles when everything asked for so far has settled. */
  idle(): Promise<void>
}

export function createSerialQueue(): SerialQueue {
  let last: Promise<unknown> = Promise.resolve()
  return {
    run(step) {
      const result = last.then(step)
      last = result.catch(() => undefined)
      return result
    },
    idle: () => last.then(() => undefined),
  }
}
