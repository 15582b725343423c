import type { DesktopBridge } from '#bridge/operations.ts'
import {
  type CacheAnswer,
  type CacheLoadRequest,
  type CacheRequest,
  type CacheRow,
  type CacheWriteRequest,
  readCacheRows,
} from '#shared/cache-protocol.ts'
import { createSerialQueue, type SerialQueue } from '#shared/serial-queue.ts'
import type { CachePersistence } from './types.ts'

const answerLimitMs = 5000

interface WaitingWrite {
  readonly version: number
  readonly rows: Map<string, CacheRow>
  readonly written: Promise<void>
}

async function withLimit(answer: Promise<CacheAnswer>, { kind, collection }: CacheRequest): Promise<CacheAnswer> {
  const late = Promise.withResolvers<never>()
  const timer = setTimeout(
    () => late.reject(new Error(`The local cache did not answer in time (${kind} ${collection}).`)),
    answerLimitMs,
  )
  try {
    return await Promise.race([answer, late.promise])
  } finally {
    clearTimeout(timer)
  }
}

/** The cache file of one scope, which the core opens for the page. */
export function createCacheBridgePersistence(
  { cacheRequest }: Partial<Pick<DesktopBridge, 'cacheRequest'>>,
  scopeKey: string,
): CachePersistence {
  if (!cacheRequest) throw new Error('Desktop cache bridge is unavailable')

  async function send(request: CacheRequest) {
    const answer = await withLimit(cacheRequest!(scopeKey, request), request)
    if (answer.ok) return answer
    throw Object.assign(new Error(answer.error.message), { name: answer.error.name })
  }

  async function readRows(request: CacheLoadRequest): Promise<readonly [rows: readonly CacheRow[], next?: string]> {
    const { rows, next } = await send(request)
    try {
      return [readCacheRows(rows), next]
    } catch (error) {
      if (request.mend) throw error
      return readRows({ ...request, mend: true })
    }
  }

  async function load(request: CacheLoadRequest): Promise<readonly CacheRow[]> {
    let [rows, next] = await readRows(request)
    while (next !== undefined) {
      const [more, after] = await readRows({ ...request, after: next })
      rows = [...rows, ...more]
      next = after
    }
    return rows
  }

  // Requests may overtake each other on their way, and an older write would then replace a newer one. Collections do
  // not wait for each other: a message that is sent must be on disk at once.
  const queues = new Map<string, SerialQueue>()
  const writesOf = (collection: string) => queues.getOrInsertComputed(collection, createSerialQueue)
  /** By collection, the last write that has not begun. */
  const waiting = new Map<string, WaitingWrite>()

  function queueWrite({ collection, version, put, remove, replace }: Omit<CacheWriteRequest, 'kind'>): WaitingWrite {
    const rows = new Map(put.map((row) => [row.id, row]))
    const write: WaitingWrite = {
      version,
      rows,
      written: writesOf(collection).run(async () => {
        if (waiting.get(collection) === write) waiting.delete(collection)
        await send({ kind: 'write', collection, version, put: [...rows.values()], remove, replace })
      }),
    }
    waiting.set(collection, write)
    return write
  }

  return {
    async load(collection, version, mode, ids) {
      await writesOf(collection).idle()
      return load({ kind: 'load', collection, version, mode, ...(ids && { ids }) })
    },
    async write(collection, version, { put = [], remove = [], replace = false }) {
      const last = waiting.get(collection)
      // Who types fast changes a row anew before it is written. Only its latest state has to reach the disk.
      const isOvertaken =
        last?.version === version && !replace && remove.length === 0 && put.every(({ id }) => last.rows.has(id))
      if (isOvertaken) for (const row of put) last.rows.set(row.id, row)
      const { written } = isOvertaken ? last : queueWrite({ collection, version, put, remove, replace })
      await written
    },
  }
}
