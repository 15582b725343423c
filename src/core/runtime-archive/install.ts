import { randomUUID } from 'node:crypto'
import { constants } from 'node:fs'
import { access, cp, lstat, mkdir, mkdtemp, readdir, rename, rm, stat, writeFile } from 'node:fs/promises'
import { basename, dirname, isAbsolute, join } from 'node:path'
import { isMissing } from '#machine/private-files.ts'
import { extractArchive, readArchiveMetadata } from './archive.ts'
import { checkInstalledRuntime, type InstalledRuntime } from './installed.ts'
import { checkRuntimeManifest, type RuntimeManifest, runtimeKey, type RuntimeSource } from './manifest.ts'

/** A runtime as it ships: an archive, or a folder that is ready to run. */
interface ShippedRuntime {
  readonly manifest: RuntimeManifest
  fill(staging: string, target: string): Promise<void>
}

const exists = async (path: string): Promise<boolean> => {
  try {
    await lstat(path)
    return true
  } catch (error) {
    if (isMissing(error)) return false
    throw error
  }
}

const isInstalled = (folder: string) => exists(join(folder, 'ready.json'))

async function shippedArchive(folder: string, source: RuntimeSource): Promise<ShippedRuntime> {
  const archive = await readArchiveMetadata(folder, source.archive?.metadataSha256)
  const { manifest } = archive.metadata
  checkRuntimeManifest(manifest, source)
  return {
    manifest,
    async fill(staging, target) {
      const { publishLinks } = await extractArchive(archive, staging, target)
      await checkInstalledRuntime(staging, source)
      await publishLinks()
    },
  }
}

async function shippedFolder(folder: string, source: RuntimeSource): Promise<ShippedRuntime> {
  const { directory, manifest } = await checkInstalledRuntime(folder, source, { allowSigned: true })
  return {
    manifest,
    async fill(staging) {
      for (const name of await readdir(directory)) {
        if (name === 'ready.json') continue
        await cp(join(directory, name), join(staging, name), {
          recursive: true,
          verbatimSymlinks: true,
          force: false,
          errorOnExist: true,
          mode: constants.COPYFILE_FICLONE,
        })
      }
      await writeFile(join(staging, 'ready.json'), `${JSON.stringify(manifest)}\n`, { flag: 'wx' })
      await checkInstalledRuntime(staging, source)
    },
  }
}

/** Another installer may have done so a moment ago. */
async function setAside(target: string): Promise<void> {
  try {
    await rename(target, `${target}.incomplete-${randomUUID()}`)
  } catch (error) {
    if (!isMissing(error)) throw error
  }
}

async function canGiveWay(error: unknown, target: string): Promise<boolean> {
  const { code } = error as NodeJS.ErrnoException
  return (
    code === 'EEXIST' || code === 'ENOTEMPTY' || (code === 'EPERM' && process.platform === 'win32' && exists(target))
  )
}

/** Several processes may do this at once: the first that is done wins, and the others find its work. */
export async function installAtomically(target: string, fill: (staging: string) => Promise<void>): Promise<void> {
  if (await isInstalled(target)) return
  await mkdir(dirname(target), { recursive: true, mode: 0o700 })
  const staging = await mkdtemp(`${target}.pending-`)
  try {
    await fill(staging)
    await access(join(staging, 'ready.json'))
    try {
      await rename(staging, target)
    } catch (error) {
      if (await isInstalled(target)) return
      if (!(await canGiveWay(error, target))) throw error
      await setAside(target)
      await rename(staging, target)
    }
  } finally {
    await rm(staging, { recursive: true, force: true })
  }
}

const abandonedAfterMs = 60 * 60 * 1000

/** What an installer left behind that was killed. One that still runs is younger. */
async function removeAbandoned(cache: string): Promise<void> {
  for (const name of await readdir(cache)) {
    if (!name.includes('.pending-')) continue
    const path = join(cache, name)
    const { mtimeMs } = await stat(path).catch(() => ({ mtimeMs: Infinity }))
    if (Date.now() - mtimeMs > abandonedAfterMs) await rm(path, { recursive: true, force: true })
  }
}

export interface RuntimeInstallation {
  /** Where the runtime ships. */
  readonly bundledDirectory: string
  readonly cacheDirectory: string
  readonly expected: RuntimeSource
}

/** Gives a checked copy of the shipped runtime, and makes it when it is missing or damaged. */
export async function installDeviceRuntime(installation: RuntimeInstallation): Promise<InstalledRuntime> {
  const { bundledDirectory, cacheDirectory, expected } = installation
  if (!isAbsolute(cacheDirectory)) throw new Error('An absolute user runtime cache is required')
  const isArchive = expected.archive !== undefined && !(await isInstalled(bundledDirectory))
  const shipped = await (isArchive ? shippedArchive : shippedFolder)(bundledDirectory, expected)
  await mkdir(cacheDirectory, { recursive: true, mode: 0o700 })
  const target = join(cacheDirectory, runtimeKey(shipped.manifest))
  const install = async () => {
    await removeAbandoned(cacheDirectory)
    await installAtomically(target, (staging) => shipped.fill(staging, target))
  }

  if (!(await isInstalled(target))) await install()
  try {
    return await checkInstalledRuntime(target, expected)
  } catch (damage) {
    // A power loss may have cut its files short. The shipped one is whole, so the person need not know.
    console.warn(`The installed runtime ${basename(target)} is damaged (${String(damage)}) and made anew`)
    await setAside(target)
    await install()
    return checkInstalledRuntime(target, expected)
  }
}
