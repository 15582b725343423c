/** The thread that owns one cache file. */
import { parentPort, workerData } from 'node:worker_threads'
import type { CacheWorkerMessage } from '#shared/cache-protocol.ts'
import { type CacheDriver, createCacheWorkerDriver } from './driver.ts'
import { createCacheHandler, readableError, schema } from './handler.ts'

const port = parentPort
if (!port) throw new Error('The cache worker runs as a thread of the core')

function openDriver(path: string): CacheDriver {
  try {
    return createCacheWorkerDriver(path, schema)
  } catch (error) {
    throw readableError(error)
  }
}

const driver = openDriver(workerData as string)
const handle = createCacheHandler(driver)
const inFlight = new Set<Promise<void>>()
const post = (message: CacheWorkerMessage) => port.postMessage(message)

async function answer(id: number, request: unknown): Promise<void> {
  try {
    post({ id, value: await handle(request) })
  } catch (error) {
    post({ id, error: error instanceof Error ? error : new Error(String(error)) })
  }
}

async function close(id: number): Promise<void> {
  await Promise.allSettled(inFlight)
  try {
    await driver.close()
    post({ id })
  } catch (error) {
    post({ id, error: error as Error })
  }
  port!.close()
}

port.on('message', ({ id, request }: { id: number; request: unknown }) => {
  if (request === null) {
    void close(id)
    return
  }
  const work = answer(id, request).finally(() => inFlight.delete(work))
  inFlight.add(work)
})
post({ ready: true })
