import { accessSync, constants, statSync } from 'node:fs'
import { delimiter, isAbsolute, join } from 'node:path'
import { NotAvailable } from '../contract.ts'
import names from './browser-names.json' with { type: 'json' }

export function findExecutable(name: string, searchPath = process.env.PATH ?? ''): string | null {
  const places = isAbsolute(name) ? [name] : searchPath.split(delimiter).map((folder) => join(folder || '.', name))
  for (const place of places) {
    try {
      accessSync(place, constants.X_OK)
      if (statSync(place).isFile()) return place
    } catch {
      continue
    }
  }
  return null
}

/** Debian's launcher takes a tenth of a second to read settings for people who browse, before it starts this. */
const debianLauncher = /^(?:\/usr)?\/bin\/chromium$/
const debianProgram = '/usr/lib/chromium/chromium'

/** What runs the browser below our window: the program itself where it is known, without its distribution's launcher. */
export function findBrowserProgram(environment?: NodeJS.ProcessEnv): string {
  const path = findChromium(environment)
  return (debianLauncher.test(path) && findExecutable(debianProgram)) || path
}

export function findChromium(environment: NodeJS.ProcessEnv = process.env): string {
  const named = environment.QUILLMAR_CHROMIUM
  for (const name of named ? [named] : names) {
    const path = findExecutable(name, environment.PATH)
    if (path) return path
  }
  throw new NotAvailable(
    named
      ? `QUILLMAR_CHROMIUM names "${named}", which is no program that can be run.`
      : 'Quillmar needs a Chromium-based browser for its window: install the package "chromium", or name another one in QUILLMAR_CHROMIUM.',
  )
}
