import { randomBytes } from 'node:crypto'
import { constants, type Stats } from 'node:fs'
import { link, lstat, mkdir, open, rename, rm } from 'node:fs/promises'
import { dirname } from 'node:path'

/*
 * Files and folders that only their owner may read. Several processes of ours write them at the same time, and whatever
 * else runs on this machine may have put something in their place.
 */

/** A file of ours is not there, rather than broken. */
export const isMissing = (error: unknown): boolean => (error as NodeJS.ErrnoException | null)?.code === 'ENOENT'

/** Systems without numeric user ids know no other owner. */
export const belongsToUs = ({ uid }: Pick<Stats, 'uid'>): boolean =>
  process.getuid === undefined || uid === process.getuid()

/** Fails with the sentence `unsafe` unless a real folder of our own stands there. */
export async function examineFolder(path: string, unsafe: string): Promise<void> {
  const found = await lstat(path)
  if (!found.isDirectory() || !belongsToUs(found)) throw new Error(unsafe)
}

/** Makes a folder of our own with its parents, or finds it there. */
export async function ensurePrivateFolder(path: string, unsafe: string): Promise<void> {
  await mkdir(path, { recursive: true, mode: 0o700 })
  await examineFolder(path, unsafe)
}

export interface PrivateFileRules {
  readonly maxBytes: number
  /** What is said of a link, of another owner's file, and of one that is too large. */
  readonly unsafe: string
  /** Also refuses a file that a group or others may read. */
  readonly ownerOnly?: boolean
}

/** Reads a real file of our own; a missing one fails as the system says it. */
export async function readPrivateFile(path: string, rules: PrivateFileRules): Promise<Buffer> {
  // The system itself refuses a link here, so nobody can put one there between a look and the reading.
  const file = await open(path, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0)).catch(
    (error: NodeJS.ErrnoException) => {
      throw error.code === 'ELOOP' ? new Error(rules.unsafe) : error
    },
  )
  try {
    const found = await file.stat()
    const isOpenToOthers = rules.ownerOnly === true && process.getuid !== undefined && (found.mode & 0o077) !== 0
    if (!found.isFile() || !belongsToUs(found) || found.size > rules.maxBytes || isOpenToOthers) {
      throw new Error(rules.unsafe)
    }
    return await file.readFile()
  } finally {
    await file.close()
  }
}

/** Writes everything beside the target, has the disk keep it, and lets `publish` put it in place. */
async function writeBeside(
  path: string,
  content: string | Uint8Array,
  publish: (temporary: string) => Promise<void>,
): Promise<void> {
  const temporary = `${path}.${randomBytes(12).toString('hex')}.tmp`
  try {
    const file = await open(temporary, 'wx', 0o600)
    try {
      await file.writeFile(content)
      await file.sync()
    } finally {
      await file.close()
    }
    await publish(temporary)
  } finally {
    await rm(temporary, { force: true })
  }
}

/** Replaces a private file. Whatever happens meanwhile, the old or the new content stands there. */
export async function writePrivateFile(path: string, content: string | Uint8Array): Promise<void> {
  await mkdir(dirname(path), { recursive: true, mode: 0o700 })
  await writeBeside(path, content, (temporary) => rename(temporary, path))
}

/** False when a file stands there already: another process was first, and its content holds. */
export async function createPrivateFile(path: string, content: string | Uint8Array): Promise<boolean> {
  try {
    await writeBeside(path, content, (temporary) => link(temporary, path))
    return true
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') return false
    throw error
  }
}
