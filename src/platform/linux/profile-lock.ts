import { readFileSync, readlinkSync, rmSync } from 'node:fs'
import { join } from 'node:path'

/**
 * A browser that was killed leaves its lock behind. After a change of the machine's name no other would start on the
 * profile, and any browser that has the process id by now would be taken for the old one.
 */
export function dropStaleLock(profileFolder: string): void {
  const lock = join(profileFolder, 'SingletonLock')
  const isHeldBy = (processId: string) => {
    try {
      return readFileSync(`/proc/${processId}/cmdline`, 'utf8').includes(profileFolder)
    } catch {
      return false
    }
  }
  try {
    if (!isHeldBy(readlinkSync(lock).split('-').at(-1)!)) rmSync(lock)
  } catch {
    // There is none, or the browser will say what is wrong with it.
  }
}
