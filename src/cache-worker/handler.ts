import {
  type CacheAnswer,
  type CacheLoadRequest,
  type CacheRequest,
  type CacheRow,
  type CacheWriteRequest,
  writtenCollections,
} from '#shared/cache-protocol.ts'
import { isObject, isSafeCount } from '#shared/checks.ts'
import type { CacheFile } from './cache-file.ts'
import type { CacheDriver } from './driver.ts'
import { putRow } from './rows.ts'

/** What the page can read without holding up whoever types there. */
const longestAnswer = 2_000_000

const isTextList = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every((item) => typeof item === 'string')

const isRowList = (value: unknown): value is CacheRow[] =>
  Array.isArray(value) && value.every((row) => isObject(row) && typeof row.id === 'string')

function checkRequest(value: unknown): CacheRequest {
  if (isObject(value) && typeof value.collection === 'string' && isSafeCount(value.version)) {
    const isLoad =
      value.kind === 'load' &&
      (value.mode === 'sync-present' || value.mode === 'sync-absent') &&
      (value.ids === undefined || isTextList(value.ids)) &&
      (value.after === undefined || typeof value.after === 'string') &&
      (value.mend === undefined || typeof value.mend === 'boolean')
    const isWrite =
      value.kind === 'write' && isRowList(value.put) && isTextList(value.remove) && typeof value.replace === 'boolean'
    if (isLoad || isWrite) return value as unknown as CacheRequest
  }
  throw new Error('Invalid cache request')
}

interface Rows {
  readonly values: readonly string[]
  readonly next?: string | undefined
}

async function load(file: CacheFile, request: CacheLoadRequest): Promise<Rows> {
  const { collection, version, mode, ids, after, mend } = request
  const { driver } = file
  return driver.transaction(async () => {
    const others = await driver.query('SELECT 1 FROM rows WHERE collection = ? AND version <> ? LIMIT 1', [
      collection,
      version,
    ])
    if (others.length > 0) {
      // What the service can send again is dropped; an unsent draft must never vanish silently.
      if (mode !== 'sync-present') throw new Error(`The cached ${collection} belong to another version of Quillmar.`)
      await driver.run('DELETE FROM rows WHERE collection = ?', [collection])
    }
    if (mend) {
      const unreadable = 'SELECT id FROM rows WHERE collection = ? AND NOT json_valid(value)'
      for (const { id } of await driver.query<{ id: string }>(unreadable, [collection])) await file.mend(collection, id)
    }
    const filter = `collection = ? AND id > ? ${ids ? 'AND id IN (SELECT value FROM json_each(?))' : ''}`
    const parameters = [collection, after ?? '', ...(ids ? [JSON.stringify(ids)] : [])]
    const sizes = await driver.query<{ id: string; size: number }>(
      `SELECT id, octet_length(value) AS size FROM rows WHERE ${filter} ORDER BY id`,
      parameters,
    )
    let size = 0
    const end = sizes.findIndex((row) => (size += row.size) > longestAnswer)
    const last = end < 0 ? undefined : sizes[Math.max(0, end - 1)]!.id
    const rows = await driver.query<{ value: string }>(
      `SELECT value FROM rows WHERE ${filter} ${last === undefined ? '' : 'AND id <= ?'} ORDER BY id`,
      last === undefined ? parameters : [...parameters, last],
    )
    return { values: rows.map(({ value }) => value), next: last }
  })
}

async function change(driver: CacheDriver, request: CacheWriteRequest): Promise<void> {
  const { collection, version, put, remove, replace } = request
  if (replace) await driver.run('DELETE FROM rows WHERE collection = ?', [collection])
  for (const id of remove) await driver.run('DELETE FROM rows WHERE collection = ? AND id = ?', [collection, id])
  for (const row of put) await putRow(driver, { collection, id: row.id, version, value: JSON.stringify(row) })
}

async function write({ driver, keep }: CacheFile, request: CacheWriteRequest): Promise<Rows> {
  await driver.transaction(async () => {
    await change(driver, request)
    if (writtenCollections.includes(request.collection)) await keep((copy) => change(copy, request))
  })
  return { values: [] }
}

/** For the person who reads it, such as that the disk is full. */
export function readableError(thrown: unknown): Error {
  const error = thrown instanceof Error ? thrown : new Error(String(thrown))
  const isOfSqlite = (error as { code?: string }).code === 'ERR_SQLITE_ERROR'
  return isOfSqlite ? new Error(`The local cache cannot be used: ${error.message}.`, { cause: error }) : error
}

/** One request of the page, one answer. Its own failures travel inside the answer. */
export function createCacheHandler(file: CacheFile): (request: unknown) => Promise<CacheAnswer> {
  return async (value) => {
    try {
      const request = checkRequest(value)
      const { values, next } = request.kind === 'load' ? await load(file, request) : await write(file, request)
      const rows = new TextEncoder().encode(`[${values.join()}]`)
      return { ok: true, rows, ...(next !== undefined && { next }) }
    } catch (error) {
      const { name, message } = readableError(error)
      return { ok: false, error: { name, message } }
    }
  }
}
