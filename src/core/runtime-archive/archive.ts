import { lstat, mkdir, readFile, rm, stat, symlink } from 'node:fs/promises'
import { dirname, isAbsolute, join, relative } from 'node:path'
import type { ReadEntry } from 'tar'
import { digestOf, fileDigest, isDigest } from '#machine/digest.ts'
import { isObject, isSafeCount, type JsonObject } from '#shared/checks.ts'
import { parseJson } from '#shared/readers.ts'

const largestMetadata = 4 * 1024 * 1024
const largestArchive = 4 * 1024 ** 3
const largestExpanded = 8 * 1024 ** 3
const mostFiles = 200_000
const mostLinks = 50_000

export interface DirectoryLink {
  readonly path: string
  readonly target: string
}

export interface ArchiveMetadata {
  readonly version: 1
  readonly archiveSha256: string
  readonly archiveBytes: number
  readonly expandedBytes: number
  readonly files: number
  readonly manifest: JsonObject
  readonly directoryLinks: readonly DirectoryLink[]
}

export interface RuntimeArchive {
  readonly path: string
  readonly metadata: ArchiveMetadata
}

const isBetween = (value: unknown, least: number, most: number) => isSafeCount(value) && value >= least && value <= most

const isMetadata = (value: unknown): value is ArchiveMetadata =>
  isObject(value) &&
  value.version === 1 &&
  isDigest(value.archiveSha256) &&
  isBetween(value.archiveBytes, 1, largestArchive) &&
  isBetween(value.expandedBytes, 0, largestExpanded) &&
  isBetween(value.files, 1, mostFiles) &&
  isObject(value.manifest) &&
  Array.isArray(value.directoryLinks) &&
  value.directoryLinks.length <= mostLinks

/** The place that a path of the archive names below its folder: one spelling for each place. Throws for any other. */
export function normalizeArchivePath(path: string, kind: 'file' | 'directory'): string {
  const trimmed = kind === 'directory' ? path.replace(/\/+$/, '') : path
  const parts = trimmed.split('/').filter((part) => part !== '.')
  const isInside = parts.length > 0 && parts.every((part) => part !== '' && part !== '..' && !/[\\:\0]/.test(part))
  if (!isInside) throw new Error('Device archive contains invalid entries')
  return parts.join('/')
}

function readLinks(links: readonly unknown[]): readonly DirectoryLink[] {
  const byPath = new Map<string, DirectoryLink>()
  for (const link of links) {
    if (!isObject(link) || typeof link.path !== 'string' || typeof link.target !== 'string') {
      throw new Error('Invalid device archive link')
    }
    const path = normalizeArchivePath(link.path, 'file')
    if (byPath.has(path)) throw new Error('Duplicate device archive link')
    byPath.set(path, { path, target: normalizeArchivePath(link.target, 'directory') })
  }
  for (const path of byPath.keys()) {
    if (isInsideLink(dirname(path), byPath)) throw new Error('Nested device archive links')
  }
  return [...byPath.values()]
}

function isInsideLink(path: string, links: ReadonlyMap<string, DirectoryLink>): boolean {
  for (let place = path; place !== '.'; place = dirname(place)) if (links.has(place)) return true
  return false
}

export async function readArchiveMetadata(folder: string, metadataSha256: string | undefined): Promise<RuntimeArchive> {
  if (!isAbsolute(folder) || !isDigest(metadataSha256)) throw new Error('A pinned device archive is required')
  const file = join(folder, 'metadata.json')
  const found = await lstat(file)
  if (!found.isFile() || found.size > largestMetadata) throw new Error('Invalid device archive metadata')
  const content = await readFile(file)
  if (digestOf(content) !== metadataSha256) throw new Error('Device archive metadata is damaged')
  const metadata = parseJson(content.toString())
  if (!isMetadata(metadata)) throw new Error('Invalid device archive metadata')
  return {
    path: join(folder, 'runtime.tgz'),
    metadata: { ...metadata, directoryLinks: readLinks(metadata.directoryLinks) },
  }
}

export async function checkArchive({ path, metadata }: RuntimeArchive): Promise<void> {
  const found = await lstat(path)
  const isWhole =
    found.isFile() && found.size === metadata.archiveBytes && (await fileDigest(path)) === metadata.archiveSha256
  if (!isWhole) throw new Error('Device archive is damaged')
}

const fileTypes = ['File', 'OldFile', 'ContiguousFile', 'Link']

/** Decides about each entry, and remembers whether any was refused. */
function createEntryFilter({ files, expandedBytes, directoryLinks }: ArchiveMetadata) {
  const links = new Map(directoryLinks.map((link) => [link.path, link]))
  let entries = 0
  let seenFiles = 0
  let seenBytes = 0
  let refused = false

  function isAllowed(path: string, { type, size, linkpath }: ReadEntry): boolean {
    const isDirectory = type === 'Directory'
    // The archive may begin with its own folder.
    if (isDirectory && /^\.?\/*$/.test(path)) return true
    if (
      ++entries > 3 * mostFiles ||
      isInsideLink(normalizeArchivePath(path, isDirectory ? 'directory' : 'file'), links)
    ) {
      return false
    }
    if (isDirectory) return true
    if (!fileTypes.includes(type) || !isSafeCount(size)) return false
    if (type === 'Link') normalizeArchivePath(linkpath ?? '', 'file')
    seenFiles += 1
    seenBytes += size
    return seenFiles <= files && seenBytes <= expandedBytes
  }

  return {
    accepts(path: string, entry: ReadEntry): boolean {
      try {
        if (isAllowed(path, entry)) return true
      } catch {
        // A path that leads elsewhere is refused like everything else.
      }
      refused = true
      return false
    },
    assertWhole() {
      if (refused || seenFiles !== files) throw new Error('Device archive contains invalid entries')
    },
  }
}

async function makeDirectoryLink(root: string, { path, target }: DirectoryLink): Promise<void> {
  const [place, destination] = [join(root, path), join(root, target)]
  if (!(await stat(destination)).isDirectory()) throw new Error('Device alias target is unavailable')
  await mkdir(dirname(place), { recursive: true })
  const isWindows = process.platform === 'win32'
  await symlink(isWindows ? destination : relative(dirname(place), destination), place, isWindows ? 'junction' : 'dir')
}

/**
 * Unpacks a checked archive. What it gives lets the links hold at the final place; only those of Windows name their
 * whole path.
 */
export async function extractArchive(
  archive: RuntimeArchive,
  staging: string,
  target: string,
): Promise<{ publishLinks(): Promise<void> }> {
  if (!isAbsolute(staging) || !isAbsolute(target) || staging === target) {
    throw new Error('An isolated device runtime staging directory is required')
  }
  await checkArchive(archive)
  const { directoryLinks } = archive.metadata
  const filter = createEntryFilter(archive.metadata)
  const { extract } = await import('tar')
  await extract({
    file: archive.path,
    cwd: staging,
    strict: true,
    preservePaths: false,
    filter: (path, entry) => filter.accepts(path, entry as ReadEntry),
  })
  filter.assertWhole()
  for (const link of directoryLinks) await makeDirectoryLink(staging, link)
  return {
    async publishLinks() {
      if (process.platform !== 'win32') return
      for (const { path, target: destination } of directoryLinks) {
        await rm(join(staging, path))
        await symlink(join(target, destination), join(staging, path), 'junction')
      }
    },
  }
}
