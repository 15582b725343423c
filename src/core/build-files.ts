import { openSync, readFileSync } from 'node:fs'
import { cp, readdir, readFile, rm } from 'node:fs/promises'
import module from 'node:module'
import { openPageFolder, type PageFolder } from '#platform/page-folder.ts'
import type { ShippedRuntime } from './runtime-archive/pin.ts'

/** Where the build put what the core starts and shows. */
export interface BuildPaths {
  readonly pageFolder: string
  /** Imports no other file. */
  readonly cacheWorker: URL
  /** The programs beside the application, in a build that has them. */
  readonly runtime: ShippedRuntime | null
}

export interface BuildFiles {
  readonly page: PageFolder
  readonly runtime: ShippedRuntime | null
  cacheWorker(): URL
  /** Keeps all that comes later. An upgrade replaces these files while people work, and the new ones would not fit. */
  hold(): Promise<void>
}

/** Moves to a copy of its own, from which its programs can still be installed when they are first needed. */
function openRuntime({ source, directory }: ShippedRuntime, copy: string) {
  let current = directory
  return {
    source,
    get directory() {
      return current
    },
    async hold() {
      await rm(copy, { recursive: true, force: true })
      await cp(directory, copy, { recursive: true })
      current = copy
    },
  }
}

/**
 * The core's own code, of which most starts need only a part. Where Node offers no such hooks, what comes later is that
 * of the new version.
 */
async function holdModules(folder: URL): Promise<void> {
  const files = new Map<string, number>()
  for (const name of await readdir(folder)) {
    const address = new URL(name, folder)
    if (name.endsWith('.mjs')) files.set(address.href, openSync(address, 'r'))
  }
  module.registerHooks({
    resolve(name, context, next) {
      const url = URL.parse(name, context.parentURL)?.href ?? ''
      return files.has(url) ? { url, format: 'module', shortCircuit: true } : next(name, context)
    },
    load(url, context, next) {
      const file = files.get(url)
      // Each is read once.
      return file === undefined
        ? next(url, context)
        : { format: 'module', source: readFileSync(file), shortCircuit: true }
    },
  })
}

export function openBuildFiles(paths: BuildPaths, runtimeCopy: string): BuildFiles {
  const page = openPageFolder(paths.pageFolder)
  const runtime = paths.runtime && openRuntime(paths.runtime, runtimeCopy)
  let { cacheWorker } = paths
  return {
    page,
    runtime,
    cacheWorker: () => cacheWorker,
    async hold() {
      await page.hold()
      const script = await readFile(cacheWorker, 'base64')
      cacheWorker = new URL(`data:text/javascript;base64,${script}`)
      await Promise.all([runtime?.hold(), holdModules(new URL('.', import.meta.url))])
    },
  }
}
