import { execFile } from 'node:child_process'
import { lstat, readFile, realpath } from 'node:fs/promises'
import { createRequire } from 'node:module'
import { basename, isAbsolute, join, relative, sep } from 'node:path'
import { promisify } from 'node:util'
import { fileDigest, isDigest } from '#machine/digest.ts'
import { isMissing } from '#machine/private-files.ts'
import { isObject } from '#shared/checks.ts'
import { parseJson } from '#shared/readers.ts'
import { checkRuntimeManifest, type RuntimeManifest, type RuntimeSource } from './manifest.ts'

export interface InstalledRuntime {
  readonly directory: string
  /** The program that is every service of ours beside the application. */
  readonly serviceEntry: string
  /** The native part, in a runtime that carries one. */
  readonly native: { readonly root: string; readonly sdkEntry: string } | null
  readonly manifest: RuntimeManifest
}

const run = promisify(execFile)
const nativeSdk = 'openclaw/plugin-sdk/node-host.runtime'

/** The real path of a file that must lie inside the runtime, also after all links. */
export async function resolveRuntimeResource(root: string, path: string): Promise<string> {
  const resolved = await realpath(path)
  const inside = relative(root, resolved)
  if (inside === '..' || inside.startsWith(`..${sep}`) || isAbsolute(inside)) {
    throw new Error('Device resource resolved outside the installed runtime')
  }
  return resolved
}

/**
 * Gives the digest of the control program. Signing a macOS bundle changes that program, so there a valid signature of
 * the whole bundle may stand for the digest.
 */
export async function checkControlResource(folder: string, expected: unknown, allowSigned: boolean): Promise<string> {
  if (!isDigest(expected)) throw new Error('Invalid desktop control digest')
  const root = await realpath(folder)
  const path = join(root, process.platform === 'win32' ? 'qil.exe' : 'qil')
  const found = await lstat(path)
  const isExecutable = process.platform === 'win32' || (found.mode & 0o111) !== 0
  if (!found.isFile() || !isExecutable) throw new Error('Desktop control resource is not executable')
  const digest = await fileDigest(path)
  if (digest === expected) return digest

  const inBundle = `/Contents/Resources/${basename(root)}`
  if (!allowSigned || process.platform !== 'darwin' || !root.endsWith(inBundle)) {
    throw new Error('Desktop control resource is damaged')
  }
  const bundle = root.slice(0, -inBundle.length)
  if (!bundle.endsWith('.app') || (await realpath(folder)) !== root) {
    throw new Error('Desktop control resource escaped the app')
  }
  await run('/usr/bin/codesign', ['--verify', '--deep', '--strict', bundle], { timeout: 30_000 })
  return digest
}

async function checkNative(root: string, source: RuntimeSource): Promise<InstalledRuntime['native']> {
  const folder = join(root, 'native')
  try {
    await lstat(folder)
  } catch (error) {
    if (isMissing(error)) return null
    throw error
  }
  const nativeRoot = await resolveRuntimeResource(root, folder)
  const build = parseJson(await readFile(join(nativeRoot, 'dist', 'build-info.json'), 'utf8'))
  if (!isObject(build) || build.commit !== source.commit) throw new Error('Native device runtime source differs')
  const sdk = createRequire(join(nativeRoot, 'package.json')).resolve(nativeSdk)
  return { root: nativeRoot, sdkEntry: await resolveRuntimeResource(nativeRoot, sdk) }
}

/** Checks everything that will run, each time before it does. */
export async function checkInstalledRuntime(
  folder: string,
  source: RuntimeSource,
  { allowSigned = false } = {},
): Promise<InstalledRuntime> {
  if (!isAbsolute(folder)) throw new Error('An absolute device runtime directory is required')
  const directory = await realpath(folder)
  const manifest: unknown = JSON.parse(await readFile(join(directory, 'ready.json'), 'utf8'))
  checkRuntimeManifest(manifest, source)
  const serviceEntry = await resolveRuntimeResource(directory, join(directory, 'service'))
  if ((await fileDigest(serviceEntry)) !== manifest.helperSha256) throw new Error('Device service resource is damaged')
  const { controlSha256 } = manifest
  const control = controlSha256 && { controlSha256: await checkControlResource(directory, controlSha256, allowSigned) }
  return {
    directory,
    serviceEntry,
    native: await checkNative(directory, source),
    manifest: { ...manifest, ...control },
  }
}
