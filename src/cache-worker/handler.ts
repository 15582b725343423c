import type {
  CacheAnswer,
  CacheLoadRequest,
  CacheRequest,
  CacheRow,
  CacheWriteRequest,
} from '#shared/cache-protocol.ts'
import { isObject, isSafeCount } from '#shared/checks.ts'
import type { CacheDriver } from './driver.ts'

export const schema = `
  CREATE TABLE IF NOT EXISTS rows (
    collection TEXT NOT NULL,
    id TEXT NOT NULL,
    version INTEGER NOT NULL,
    value TEXT NOT NULL,
    PRIMARY KEY (collection, id)
  ) WITHOUT ROWID;`

const isTextList = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every((item) => typeof item === 'string')

const isRowList = (value: unknown): value is CacheRow[] =>
  Array.isArray(value) && value.every((row) => isObject(row) && typeof row.id === 'string')

function checkRequest(value: unknown): CacheRequest {
  if (isObject(value) && typeof value.collection === 'string' && isSafeCount(value.version)) {
    const isLoad =
      value.kind === 'load' &&
      (value.mode === 'sync-present' || value.mode === 'sync-absent') &&
      (value.ids === undefined || isTextList(value.ids))
    const isWrite =
      value.kind === 'write' && isRowList(value.put) && isTextList(value.remove) && typeof value.replace === 'boolean'
    if (isLoad || isWrite) return value as unknown as CacheRequest
  }
  throw new Error('Invalid cache request')
}

async function load(driver: CacheDriver, { collection, version, mode, ids }: CacheLoadRequest): Promise<string[]> {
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
    const rows = await driver.query<{ value: string }>(
      `SELECT value FROM rows WHERE collection = ? ${ids ? 'AND id IN (SELECT value FROM json_each(?))' : ''}`,
      ids ? [collection, JSON.stringify(ids)] : [collection],
    )
    return rows.map((row) => row.value)
  })
}

async function write(driver: CacheDriver, request: CacheWriteRequest): Promise<string[]> {
  const { collection, version, put, remove, replace } = request
  return driver.transaction(async () => {
    if (replace) await driver.run('DELETE FROM rows WHERE collection = ?', [collection])
    for (const id of remove) await driver.run('DELETE FROM rows WHERE collection = ? AND id = ?', [collection, id])
    for (const row of put) {
      await driver.run('INSERT OR REPLACE INTO rows (collection, id, version, value) VALUES (?, ?, ?, ?)', [
        collection,
        row.id,
        version,
        JSON.stringify(row),
      ])
    }
    return []
  })
}

/** For the person who reads it, such as that the disk is full. */
export function readableError(thrown: unknown): Error {
  const error = thrown instanceof Error ? thrown : new Error(String(thrown))
  const isOfSqlite = (error as { code?: string }).code === 'ERR_SQLITE_ERROR'
  return isOfSqlite ? new Error(`The local cache cannot be used: ${error.message}.`, { cause: error }) : error
}

/** One request of the page, one answer. Its own failures travel inside the answer. */
export function createCacheHandler(driver: CacheDriver): (request: unknown) => Promise<CacheAnswer> {
  return async (value) => {
    try {
      const request = checkRequest(value)
      const rows = request.kind === 'load' ? await load(driver, request) : await write(driver, request)
      return { ok: true, rows: new TextEncoder().encode(`[${rows.join()}]`) }
    } catch (error) {
      const { name, message } = readableError(error)
      return { ok: false, error: { name, message } }
    }
  }
}
