/** The thread that owns one cache file. */
import { parentPort, workerData } from 'node:worker_threads'
import type { CacheWorkerMessage } from '#shared/cache-protocol.ts'
import { type CacheFile, openCacheFile } from './cache-file.ts'
import { createCacheHandler, readableError } from './handler.ts'

const port = parentPort
if (!port) throw new Error('The cache worker runs as a thread of the core')

function open(path: string): CacheFile {
  try {
    return openCacheFile(path)
  } catch (error) {
    throw readableError(error)
  }
}

const file = open(workerData as string)
const handle = createCacheHandler(file)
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
    await file.close()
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
