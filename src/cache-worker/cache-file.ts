import { existsSync, writeFileSync } from 'node:fs'
import { DatabaseSync } from 'node:sqlite'
import { lossCollection, writtenCollections } from '#shared/cache-protocol.ts'
import { type CacheDriver, createCacheWorkerDriver, damagedPath } from './driver.ts'
import { putRow, schema, type StoredRow } from './rows.ts'

/** A cache file, with a copy of what the person has written. */
export interface CacheFile {
  readonly driver: CacheDriver
  /** Repeats a change in the copy. Called inside the change's own transaction. */
  keep(change: (driver: CacheDriver) => Promise<void>): Promise<void>
  /** Puts the copy of a row in the place of one that cannot be read. */
  mend(collection: string, id: string): Promise<void>
  close(): Promise<void>
}

const writtenRows = `SELECT * FROM rows WHERE collection IN (${writtenCollections.map((name) => `'${name}'`).join()})`

/** What can still be read of the person's words in a file. `isWhole`: nothing is missing. */
function readWritten(path: string): { readonly rows: readonly StoredRow[]; readonly isWhole: boolean } {
  const rows: StoredRow[] = []
  if (!existsSync(path)) return { rows, isWhole: false }
  let database: DatabaseSync | undefined
  try {
    database = new DatabaseSync(path, { timeout: 5000 })
    for (const row of database.prepare(`${writtenRows} AND json_valid(value)`).iterate()) {
      rows.push(row as unknown as StoredRow)
    }
    return { rows, isWhole: true }
  } catch {
    return { rows, isWhole: false }
  } finally {
    database?.close()
  }
}

/**
 * Most of a cache file comes from the service. The rest is a small part that has a file of its own beside it, so that
 * one damaged file takes no words with it.
 */
export function openCacheFile(path: string): CacheFile {
  const copyPath = `${path}.written`

  const reportLoss = (driver: CacheDriver): Promise<void> =>
    putRow(driver, { collection: lossCollection, id: 'lost', version: 1, value: '{"id":"lost"}' })

  async function restore(driver: CacheDriver, isReplacement: boolean): Promise<void> {
    const isEmpty = (await driver.query('SELECT 1 FROM rows LIMIT 1')).length === 0
    if (isEmpty) {
      const copy = readWritten(copyPath)
      const damaged = isReplacement && !copy.isWhole ? readWritten(damagedPath(path)) : null
      await driver.transaction(async () => {
        for (const row of [...copy.rows, ...(damaged?.rows ?? [])]) await putRow(driver, row)
        if (damaged && !damaged.isWhole) await reportLoss(driver)
      })
    }
    if (!existsSync(copyPath)) await keep(async () => undefined)
  }

  const driver = createCacheWorkerDriver(path, schema, restore)

  async function mend(collection: string, id: string): Promise<void> {
    await driver.run('DELETE FROM rows WHERE collection = ? AND id = ?', [collection, id])
    if (!writtenCollections.includes(collection)) return
    const copy = readWritten(copyPath).rows.find((row) => row.collection === collection && row.id === id)
    await (copy ? putRow(driver, copy) : reportLoss(driver))
  }

  /** The copy begins as what the file holds, also after it was damaged itself. */
  async function copyAll(copy: CacheDriver): Promise<void> {
    const unreadable = await driver.query<StoredRow>(`${writtenRows} AND NOT json_valid(value)`)
    for (const { collection, id } of unreadable) await mend(collection, id)
    const rows = await driver.query<StoredRow>(writtenRows)
    await copy.transaction(async () => {
      await copy.run('DELETE FROM rows')
      for (const row of rows) await putRow(copy, row)
    })
  }

  let copy: CacheDriver | undefined
  function openCopy(): CacheDriver {
    // Like the file itself, only its owner may read it.
    writeFileSync(copyPath, '', { flag: 'a', mode: 0o600 })
    return createCacheWorkerDriver(copyPath, schema, copyAll)
  }

  const keep: CacheFile['keep'] = async (change) => {
    try {
      copy ??= openCopy()
      await copy.transaction(change)
    } catch (error) {
      // The file itself has the change. The copy begins anew with the next one.
      console.warn('What was written could not be copied', error)
      await copy?.close().catch(() => undefined)
      copy = undefined
    }
  }

  return {
    driver,
    mend,
    keep,
    async close() {
      await driver.close()
      await copy?.close()
    },
  }
}
