import { AsyncLocalStorage } from 'node:async_hooks'
import { existsSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { DatabaseSync, type SQLInputValue } from 'node:sqlite'
import { createSerialQueue } from '#shared/serial-queue.ts'

export interface CacheDriver {
  /** Runs any number of statements. */
  exec(sql: string): Promise<void>
  query<Row>(sql: string, parameters?: readonly unknown[]): Promise<Row[]>
  run(sql: string, parameters?: readonly unknown[]): Promise<void>
  /** Commits when the callback settles well, else takes back what it did. Nested, it is a savepoint. */
  transaction<T>(callback: (driver: CacheDriver) => T | Promise<T>): Promise<T>
  transactionWithDriver<T>(callback: (driver: CacheDriver) => T | Promise<T>): Promise<T>
  /** Waits for everything asked for so far. */
  close(): Promise<void>
}

function checkParameter(value: unknown): SQLInputValue {
  const isAllowed =
    value === null || ['string', 'number', 'bigint'].includes(typeof value) || value instanceof Uint8Array
  if (!isAllowed) throw new Error('Invalid SQLite cache parameter')
  return value as SQLInputValue
}

/** The file is malformed, or no database at all. */
const isDamage = (error: unknown): boolean => [11, 26].includes((error as { errcode?: number }).errcode! & 0xff)

function putAside(path: string): void {
  for (const part of ['', '-wal', '-shm']) {
    rmSync(damagedPath(path) + part, { force: true })
    if (existsSync(path + part)) renameSync(path + part, damagedPath(path) + part)
  }
  writeFileSync(path, '', { mode: 0o600 })
}

/** Fills a file before the first transaction on it. `isReplacement`: a damaged one was there. */
export type PrepareFile = (driver: CacheDriver, isReplacement: boolean) => Promise<void>

export const damagedPath = (path: string): string => `${path}.damaged`

/**
 * One connection, on which one statement or one outer transaction runs at a time. A damaged file would keep the person
 * out for good, so a new one takes its place, with the given schema. The old one stays beside it.
 */
export function createCacheWorkerDriver(path: string, schema = '', prepare?: PrepareFile): CacheDriver {
  let unprepared: 'opened' | 'replaced' | null = 'opened'
  const database = new DatabaseSync(path, { timeout: 5000, open: false })
  const open = () => {
    database.open()
    try {
      database.exec(`PRAGMA journal_mode=WAL; PRAGMA synchronous=NORMAL; PRAGMA foreign_keys=ON; ${schema}`)
    } catch (error) {
      database.close()
      throw error
    }
  }
  const startAnew = (error: unknown): void => {
    if (!isDamage(error)) throw error
    if (database.isOpen) database.close()
    putAside(path)
    unprepared = 'replaced'
    open()
  }
  try {
    open()
  } catch (error) {
    startAnew(error)
  }

  const queue = createSerialQueue()
  // Belongs to the chain of calls that a transaction's callback makes, so other requests still wait their turn.
  const insideTransaction = new AsyncLocalStorage<true>()
  let savepoints = 0

  async function inTurn<T>(work: () => T | Promise<T>): Promise<T> {
    return insideTransaction.getStore() ? work() : queue.run(work)
  }

  async function attempt<T>(begin: string, commit: string, rollback: string, work: () => Promise<T>): Promise<T> {
    database.exec(begin)
    try {
      const result = await work()
      database.exec(commit)
      return result
    } catch (error) {
      // SQLite ends some failed transactions by itself.
      if (database.isTransaction) database.exec(rollback)
      throw error
    }
  }

  const transaction: CacheDriver['transaction'] = (callback) => {
    const work = async () => callback(driver)
    if (!insideTransaction.getStore()) {
      const outermost = async () => {
        // A full disk may have had no room for the new file.
        if (!database.isOpen) open()
        if (unprepared) await prepare?.(driver, unprepared === 'replaced')
        unprepared = null
        return attempt('BEGIN IMMEDIATE', 'COMMIT', 'ROLLBACK', work)
      }
      return queue.run(() =>
        insideTransaction.run(true, () =>
          outermost().catch((error: unknown) => {
            startAnew(error)
            return outermost()
          }),
        ),
      )
    }
    const name = `nested_${++savepoints}`
    return attempt(`SAVEPOINT ${name}`, `RELEASE ${name}`, `ROLLBACK TO ${name}; RELEASE ${name}`, work)
  }

  const driver: CacheDriver = {
    exec: (sql) => inTurn(() => database.exec(sql)),
    query: <Row>(sql: string, parameters: readonly unknown[] = []) =>
      inTurn(() => database.prepare(sql).all(...parameters.map(checkParameter)) as Row[]),
    run: (sql, parameters = []) =>
      inTurn(() => {
        database.prepare(sql).run(...parameters.map(checkParameter))
      }),
    transaction,
    transactionWithDriver: transaction,
    close: () => queue.run(() => database.close()),
  }
  return driver
}
