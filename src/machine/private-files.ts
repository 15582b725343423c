import { randomBytes } from 'node:crypto'
import { constants, renameSync, type Stats } from 'node:fs'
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

export interface OwnerRules {
  /** Also refuses what a group or others may open. */
  readonly ownerOnly?: boolean
}

const isOpenToOthers = ({ mode }: Stats) => process.getuid !== undefined && (mode & 0o077) !== 0

/** Fails with the sentence `unsafe` unless a real folder of our own stands there. */
export async function examineFolder(path: string, unsafe: string, { ownerOnly }: OwnerRules = {}): Promise<void> {
  const found = await lstat(path)
  const isSafe = found.isDirectory() && belongsToUs(found) && !(ownerOnly && isOpenToOthers(found))
  if (!isSafe) throw new Error(unsafe)
}

/** Makes a folder of our own with its parents, or finds it there. */
export async function ensurePrivateFolder(path: string, unsafe: string, rules?: OwnerRules): Promise<void> {
  await mkdir(path, { recursive: true, mode: 0o700 })
  await examineFolder(path, unsafe, rules)
}

export interface PrivateFileRules extends OwnerRules {
  readonly maxBytes: number
  /** What is said of a link, of another owner's file, and of one that is too large. */
  readonly unsafe: string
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
    const isSafe = found.isFile() && belongsToUs(found) && !(rules.ownerOnly && isOpenToOthers(found))
    if (!isSafe || found.size > rules.maxBytes) throw new Error(rules.unsafe)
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

/**
 * Writes everything first and leaves the moment of replacing to `commit`, which calls what it is given. That is done at
 * once, so nothing can come between it and a check right before.
 */
export const prepareReplacement = (
  path: string,
  content: string | Uint8Array,
  commit: (replace: () => void) => Promise<void>,
): Promise<void> => writeBeside(path, content, (temporary) => commit(() => renameSync(temporary, path)))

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
