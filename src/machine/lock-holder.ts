import { readdir, readFile, readlink, realpath, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { pause } from '#shared/clock.ts'
import { isMissing } from './private-files.ts'

async function hasOpen(pid: number, file: string): Promise<boolean> {
  const folder = `/proc/${pid}/fd`
  const names = await readdir(folder).catch(() => [])
  const files = await Promise.all(names.map((name) => readlink(join(folder, name)).catch(() => null)))
  return files.includes(file)
}

/**
 * The process that holds the lock of a database file, or null. The file is looked at by its name only: reading it here
 * could cost this process a lock of its own.
 */
async function lockHolderOf(path: string): Promise<number | null> {
  if (process.platform !== 'linux') return null
  try {
    const { ino } = await stat(path)
    const file = await realpath(path)
    const locks = (await readFile('/proc/locks', 'utf8')).split('\n').map((line) => line.trim().split(/\s+/))
    for (const fields of locks) {
      if (fields[1] !== 'POSIX' || !fields[5]?.endsWith(`:${ino}`)) continue
      // Files of other file systems have the same numbers.
      if (await hasOpen(Number(fields[4]), file)) return Number(fields[4])
    }
    return null
  } catch (error) {
    if (isMissing(error)) return null
    throw error
  }
}

export const isRunning = (pid: number): boolean => {
  try {
    process.kill(pid, 0)
    return true
  } catch {
    return false
  }
}

/** Ends whoever holds the lock and does not listen any more. It writes nothing half: its database undoes what is open. */
export async function endLockHolder(path: string, patienceMs = 2_000): Promise<void> {
  const pid = await lockHolderOf(path)
  if (!pid || pid === process.pid) return
  process.kill(pid, 'SIGKILL')
  const deadline = performance.now() + patienceMs
  while ((await lockHolderOf(path)) === pid && performance.now() < deadline) await pause(20)
}
