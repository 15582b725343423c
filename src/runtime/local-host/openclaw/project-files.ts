import { randomBytes } from 'node:crypto'
import { constants, type Dirent } from 'node:fs'
import { type FileHandle, lstat, mkdir, open, readdir, realpath, rename, rm } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join, relative, resolve, sep } from 'node:path'
import { isMissing } from '#machine/private-files.ts'
import { Refusal, required } from '../refusal.ts'

/*
 * The files of a project, and no others. Programs that may write nowhere else work there too, and whatever they put in
 * the place of a folder or a file, at whatever moment, must not lead out.
 */

const { O_RDONLY, O_DIRECTORY, O_NOFOLLOW, O_NONBLOCK } = constants
const largestFile = 100_000

const outside = 'You may only use files of the project.'
const notYours = 'You may not use what other programs take their orders from.'
const noFile = 'This is no file.'
const noText = 'The file holds no text in UTF-8.'
const readOnly = 'This file is read-only.'

/** Git, Mercurial, Codex and Claude Code run commands that are named there. Some file systems know Git's as `git~1`. */
const namesCommands = (name: string) => /^(?:\.git|git~\d+|\.hg|\.codex|\.claude)[. ]*$/i.test(name)

/** Some file systems do not tell capitals apart. */
const isSameName = (one: string, other: string) => one.toLowerCase() === other.toLowerCase()

const orNull = (error: unknown): null => {
  if (isMissing(error)) return null
  throw error
}

/** The way down from a folder to a place, or null when it lies elsewhere. */
function wayDown(folder: string, place: string): readonly string[] | null {
  const parts = relative(folder, place).split(sep)
  return parts[0] === '..' ? null : parts.filter(Boolean)
}

/** With such a HEAD, Git takes any folder for a repository, and runs commands that are named in there. */
const isHeadOfRepository = (content: string) => /^(?:ref:\s*refs\/|[\da-f]{40})/i.test(content)

/** The project of an agent. */
export interface ProjectFolder {
  readonly folder: string
  /** The person's file of MCP servers, which names programs that we start. */
  readonly mcpFile: string | null
}

interface Place {
  readonly project: string
  /** From the project down, without links. The end of it may still have to be made. */
  readonly parts: readonly string[]
}

async function findPlace({ folder, mcpFile }: ProjectFolder, path: string): Promise<Place> {
  const named = required(wayDown(folder, resolve(folder, path)), outside)
  const project = await realpath(folder)
  let parts: readonly string[] = []
  for (const [depth, name] of named.entries()) {
    const found = await realpath(join(project, ...parts, name)).catch(orNull)
    if (found === null) {
      parts = [...parts, ...named.slice(depth)]
      break
    }
    // Nothing is asked of what lies behind it: an agent should not learn which files exist elsewhere.
    parts = required(wayDown(project, found), outside)
  }
  const real = (known: string) => realpath(known).catch(() => resolve(known))
  // At home, hidden files are keys, and what each shell and each login begins with.
  const isHome = wayDown(project, await real(homedir())) !== null
  const isKept = (name: string) => namesCommands(name) || (isHome && name.startsWith('.'))
  const isMcpFile = mcpFile !== null && isSameName(join(project, ...parts), await real(mcpFile))
  if (isMcpFile || [...named, ...parts].some(isKept)) throw new Refusal(notYours)
  return { project, parts }
}

/** What lies in an open folder, whatever stands by now where that was found. */
const within = (folder: FileHandle, name: string) => `/proc/self/fd/${folder.fd}/${name}`

/** Goes down step by step and follows no link, since one may have been put there a moment ago. */
async function openFolder({ project, parts }: Place, isMade = false): Promise<FileHandle> {
  let folder = await open(project, O_RDONLY | O_DIRECTORY | O_NOFOLLOW)
  for (const name of parts) {
    await using above = folder
    if (isMade) await mkdir(within(above, name)).catch(() => undefined)
    folder = await open(within(above, name), O_RDONLY | O_DIRECTORY | O_NOFOLLOW)
  }
  return folder
}

const folderOf = ({ project, parts }: Place): Place => ({ project, parts: parts.slice(0, -1) })

export async function listProjectFolder(folder: ProjectFolder, path: string): Promise<Dirent[]> {
  await using listed = await openFolder(await findPlace(folder, path))
  return await readdir(within(listed, '.'), { withFileTypes: true })
}

export async function readProjectFile(folder: ProjectFolder, path: string): Promise<string> {
  const place = await findPlace(folder, path)
  await using above = await openFolder(folderOf(place))
  await using file = await open(within(above, place.parts.at(-1) ?? '.'), O_RDONLY | O_NOFOLLOW | O_NONBLOCK)
  const found = await file.stat()
  if (!found.isFile()) throw new Refusal(noFile)
  if (found.size > largestFile) throw new Refusal(`The file is too large: ${found.size} bytes.`)
  const { buffer, bytesRead } = await file.read(Buffer.alloc(found.size), 0, found.size, 0)
  const content = buffer.subarray(0, bytesRead)
  if (content.includes(0)) throw new Refusal(noText)
  try {
    // Letters of another encoding would be lost with the next change.
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(content)
  } catch {
    throw new Refusal(noText)
  }
}

async function hasHeadOfRepository(folder: string): Promise<boolean> {
  try {
    await using head = await open(`${folder}/HEAD`, O_RDONLY | O_NOFOLLOW | O_NONBLOCK)
    const { buffer, bytesRead } = await head.read(Buffer.alloc(64), 0, 64, 0)
    return isHeadOfRepository(buffer.toString('latin1', 0, bytesRead))
  } catch (error) {
    // In old repositories it is a link.
    return (error as NodeJS.ErrnoException).code === 'ELOOP'
  }
}

/** Looks upwards as Git does, which meets the files of a project before the repository that they belong to. */
async function isInRepository(folder: FileHandle, depth: number): Promise<boolean> {
  for (let level = 0; level <= depth; level++) {
    const above = within(folder, '../'.repeat(level))
    if (await hasHeadOfRepository(above)) return true
    if (await lstat(`${above}/.git`).catch(orNull)) return false
  }
  return false
}

/**
 * Puts a new file in the place of the old one. So a full disk leaves that one whole, and a file elsewhere that shares
 * its content, as package managers link them, keeps it.
 */
export async function writeProjectFile(folder: ProjectFolder, path: string, content: string): Promise<void> {
  const place = await findPlace(folder, path)
  const name = required(place.parts.at(-1), noFile)
  await using above = await openFolder(folderOf(place), true)
  const makesRepository = /^head[. ]*$/i.test(name) && isHeadOfRepository(content)
  if (makesRepository || (await isInRepository(above, place.parts.length - 1))) throw new Refusal(notYours)
  const old = await lstat(within(above, name)).catch(orNull)
  if (old?.isSymbolicLink()) throw new Refusal(outside)
  if (old && !old.isFile()) throw new Refusal(noFile)
  // The system asks only whether the folder may be changed.
  if (old && !(old.mode & 0o200)) throw new Refusal(readOnly)
  const temporary = within(above, `.quillmar-${randomBytes(8).toString('hex')}.tmp`)
  try {
    // The old one may be closed to other accounts, which must not open the new one a moment before.
    const file = await open(temporary, 'wx', old ? 0o600 : 0o666)
    try {
      if (old) await file.chmod(old.mode & 0o777)
      await file.writeFile(content)
    } finally {
      await file.close()
    }
    await rename(temporary, within(above, name))
  } finally {
    await rm(temporary, { force: true })
  }
}
