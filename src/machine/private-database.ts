import { chmodSync } from 'node:fs'
import { chmod, lstat, mkdir, rm } from 'node:fs/promises'
import { dirname, isAbsolute } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { pause } from '#shared/clock.ts'
import { belongsToUs, isMissing } from './private-files.ts'

const unsafe = 'Unsafe private storage'

const hasCode = (error: unknown, ...codes: readonly number[]): boolean => {
  const code = (error as { errcode?: unknown } | null)?.errcode
  return typeof code === 'number' && codes.includes(code & 0xff)
}

/** Another process, or another part of this one, holds the file. */
export const isBusy = (error: unknown): boolean => hasCode(error, 5, 6)

/** What stands there is no database any more. */
export const isDamaged = (error: unknown): boolean => hasCode(error, 11, 26)

/** Collected as garbage, a database would give up its lock. */
const held = new Set<DatabaseSync>()

function openLocked(path: string, initialize: (database: DatabaseSync) => void): DatabaseSync {
  const database = new DatabaseSync(path, { timeout: 0 })
  try {
    // By its name: closing a second descriptor of the file would give up the lock.
    chmodSync(path, 0o600)
    // Nothing is written yet: on a full disk the person can still read what is there.
    database.exec('PRAGMA locking_mode = EXCLUSIVE; PRAGMA synchronous = FULL')
    database.exec('BEGIN EXCLUSIVE')
    initialize(database)
    database.exec('COMMIT')
    return database
  } catch (error) {
    database.close()
    throw error
  }
}

async function prepare(path: string): Promise<void> {
  const folder = dirname(path)
  await mkdir(folder, { recursive: true, mode: 0o700 })
  const found = await lstat(folder)
  if (!found.isDirectory() || !belongsToUs(found)) throw new Error(unsafe)
  await chmod(folder, 0o700)
  try {
    const file = await lstat(path)
    if (!file.isFile() || !belongsToUs(file)) throw new Error(unsafe)
  } catch (error) {
    if (!isMissing(error)) throw error
  }
}

export interface PrivateDatabase {
  readonly database: DatabaseSync
  close(): void
}

/**
 * A database that belongs to one opener: the file stays locked until it is closed or its process ends, and others give
 * up after `patienceMs`. Nobody may open the file in another way meanwhile, since that gives up the lock.
 */
export async function openPrivateDatabase(
  path: string,
  initialize: (database: DatabaseSync) => void,
  patienceMs = 500,
): Promise<PrivateDatabase> {
  if (!isAbsolute(path)) throw new Error('Private storage requires an absolute path')
  await prepare(path)
  const deadline = performance.now() + patienceMs
  for (;;) {
    try {
      const database = openLocked(path, initialize)
      held.add(database)
      return {
        database,
        close() {
          if (held.delete(database)) database.close()
        },
      }
    } catch (error) {
      // Somebody has just taken a damaged one away.
      if (isMissing(error)) continue
      if (!isBusy(error) || performance.now() >= deadline) throw error
      await pause(10 + Math.random() * 29)
    }
  }
}

/**
 * Those who find a file damaged together take turns, and each looks again first. Else the second one would take away what
 * the first one has made anew.
 */
export async function openRepaired(
  path: string,
  patienceMs: number | undefined,
  open: () => Promise<PrivateDatabase>,
  replace: () => Promise<PrivateDatabase>,
): Promise<PrivateDatabase> {
  const turn = await openReplaceableDatabase(`${path}.repair`, () => {}, patienceMs)
  try {
    return await open()
  } catch (error) {
    if (!isDamaged(error)) throw error
    return await replace()
  } finally {
    turn.close()
  }
}

/** For one that holds nothing which anybody would miss: a damaged file gives way to a new one. */
export async function openReplaceableDatabase(
  ...[path, initialize, patienceMs]: Parameters<typeof openPrivateDatabase>
): Promise<PrivateDatabase> {
  const open = () => openPrivateDatabase(path, initialize, patienceMs)
  try {
    return await open()
  } catch (error) {
    if (!isDamaged(error)) throw error
    return openRepaired(path, patienceMs, open, async () => {
      await rm(path)
      return open()
    })
  }
}
