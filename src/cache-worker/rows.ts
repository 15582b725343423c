import type { CacheDriver } from './driver.ts'

export const schema = `
  CREATE TABLE IF NOT EXISTS rows (
    collection TEXT NOT NULL,
    id TEXT NOT NULL,
    version INTEGER NOT NULL,
    value TEXT NOT NULL,
    PRIMARY KEY (collection, id)
  ) WITHOUT ROWID;`

export interface StoredRow {
  readonly collection: string
  readonly id: string
  readonly version: number
  /** JSON text. */
  readonly value: string
}

export function putRow(driver: CacheDriver, { collection, id, version, value }: StoredRow): Promise<void> {
  return driver.run('INSERT OR REPLACE INTO rows (collection, id, version, value) VALUES (?, ?, ?, ?)', [
    collection,
    id,
    version,
    value,
  ])
}
