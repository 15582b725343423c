import { Worker } from 'node:worker_threads'
import { pause } from '#shared/clock.ts'
import type { CacheWorkerMessage } from '#shared/cache-protocol.ts'

export interface CacheWorkerHost {
  invoke(request: unknown): Promise<unknown>
  /** Lets the worker finish and close its file, then ends the thread. One that hangs is ended all the same. */
  close(): Promise<void>
  readonly exited: Promise<void>
}

type Waiting = PromiseWithResolvers<unknown>

/** How long the end of the application may wait for a cache. */
export const closingLimitMs = 3000

/** One thread for one cache file. */
export function createCacheWorkerHost(script: URL, databasePath: string): CacheWorkerHost {
  const worker = new Worker(script, { workerData: databasePath })
  const waiting = new Map<number, Waiting>()
  let lastId = 0
  let failure: Error | null = null
  let closing: Promise<void> | null = null

  function fail(error: Error): void {
    failure ??= error
    for (const { reject } of waiting.values()) reject(failure)
    waiting.clear()
  }

  function post(request: unknown): Promise<unknown> {
    if (failure) return Promise.reject(failure)
    const id = ++lastId
    const answer = Promise.withResolvers<unknown>()
    waiting.set(id, answer)
    try {
      worker.postMessage({ id, request } satisfies CacheWorkerMessage)
    } catch (error) {
      waiting.delete(id)
      answer.reject(error)
    }
    return answer.promise
  }

  worker.on('error', (error) => fail(error instanceof Error ? error : new Error(String(error))))
  worker.on('message', (message: CacheWorkerMessage) => {
    const caller = waiting.get(message.id)
    waiting.delete(message.id)
    if ('error' in message && message.error) caller?.reject(message.error)
    else caller?.resolve('value' in message ? message.value : undefined)
  })
  const exited = new Promise<void>((resolve) => {
    worker.once('exit', (code) => {
      if (!closing || waiting.size > 0) fail(new Error(`Local cache worker exited (${code})`))
      resolve()
    })
  })

  async function end(): Promise<void> {
    try {
      await Promise.race([post(null), pause(closingLimitMs)])
    } finally {
      await worker.terminate()
      await exited
    }
  }

  return {
    exited,
    invoke: (request) => (closing ? Promise.reject(new Error('Local cache is closing')) : post(request)),
    close: () => (closing ??= end()),
  }
}
