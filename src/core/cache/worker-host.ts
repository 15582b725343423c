import { Worker } from 'node:worker_threads'
import type { CacheWorkerMessage } from '#shared/cache-protocol.ts'

export interface CacheWorkerHost {
  invoke(request: unknown): Promise<unknown>
  /** Lets the worker finish and close its file, then ends the thread. */
  close(): Promise<void>
  readonly exited: Promise<void>
}

type Waiting = PromiseWithResolvers<unknown>

/** One thread for one cache file. Settles once the file is open. */
export async function createCacheWorkerHost(script: URL, databasePath: string): Promise<CacheWorkerHost> {
  const worker = new Worker(script, { workerData: databasePath })
  const waiting = new Map<number, Waiting>()
  const ready = Promise.withResolvers<void>()
  let lastId = 0
  let failure: Error | null = null
  let closing: Promise<void> | null = null

  function fail(error: Error): void {
    failure ??= error
    ready.reject(failure)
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
    if ('ready' in message) return ready.resolve()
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
      await post(null)
    } finally {
      await worker.terminate()
      await exited
    }
  }

  await ready.promise
  return {
    exited,
    invoke: (request) => (closing ? Promise.reject(new Error('Local cache is closing')) : post(request)),
    close: () => (closing ??= end()),
  }
}
