import { execFile } from 'node:child_process'
import { readFile, realpath } from 'node:fs/promises'
import { basename, dirname, isAbsolute, join } from 'node:path'
import { promisify } from 'node:util'
import { fileDigest, isDigest } from '#machine/digest.ts'
import type { App } from '#platform/contract.ts'
import { isObject } from '#shared/checks.ts'
import { parseJson } from '#shared/readers.ts'
import type { MacComputerAccess, ReadComputerPermissions, SessionMonitor } from './access.ts'
import { findDriverProgram, startComputerDriver } from './driver-host.ts'

/** The driver that a build carries. */
export interface ComputerDriverSource {
  /** Of its folder among the resources of the bundle. */
  readonly resourceName: string
  readonly source: { readonly driverVersion: string; readonly archiveSha256: string }
}

const signatureLimitMs = 30_000
const isVersion = (text: string) => /^\d+\.\d+\.\d+(-[a-z\d.-]+)?$/i.test(text)

export async function checkDriverResource(
  folder: string,
  { driverVersion, archiveSha256 }: ComputerDriverSource['source'],
) {
  if (!isAbsolute(folder)) throw new Error('An installed computer driver resource is required')
  if (!isVersion(driverVersion) || !isDigest(archiveSha256)) throw new Error('Invalid computer driver source pin')
  const directory = await realpath(folder)
  const ready = parseJson(await readFile(join(directory, 'ready.json'), 'utf8'))
  const isExpected =
    isObject(ready) &&
    ready.version === 1 &&
    ready.driverVersion === driverVersion &&
    ready.archiveSha256 === archiveSha256 &&
    isDigest(ready.executableSha256)
  if (!isExpected) throw new Error('Computer driver resource does not match this app')
  const executable = await findDriverProgram(
    join(directory, 'cua-driver'),
    'Computer driver resource is not an executable file',
  )
  return { directory, executable, executableSha256: ready.executableSha256 as string }
}

/** Only what was signed together with the application may control the screen. */
async function findInBundle(program: string, { resourceName, source }: ComputerDriverSource): Promise<string> {
  const bundle = dirname(dirname(dirname(program)))
  const isPlainName = resourceName === basename(resourceName) && !['', '.', '..'].includes(resourceName)
  if (!isAbsolute(bundle) || !bundle.endsWith('.app') || !isPlainName) {
    throw new Error('An app-owned computer driver resource is required')
  }
  const expected = join(await realpath(bundle), 'Contents/Resources', resourceName)
  const { directory, executable } = await checkDriverResource(expected, source)
  if (directory !== expected) throw new Error('Computer driver escaped the app bundle')
  await promisify(execFile)('/usr/bin/codesign', ['--verify', '--deep', '--strict', bundle], {
    timeout: signatureLimitMs,
  })
  return executable
}

async function findInFolder(folder: string, { source }: ComputerDriverSource): Promise<string> {
  const { executable, executableSha256 } = await checkDriverResource(folder, source)
  if ((await fileDigest(executable)) !== executableSha256) throw new Error('Computer driver resource is damaged')
  return executable
}

/** Null where the system has no driver, or the build carries none. */
export function createMacComputerAccess(options: {
  readonly app: App
  readonly driver: ComputerDriverSource | null
  readonly bundleId: string
  readonly session: SessionMonitor
  readonly permissions: ReadComputerPermissions
}): MacComputerAccess | null {
  const { app, driver, bundleId, session, permissions } = options
  if (app.platform !== 'darwin' || !driver) return null
  return {
    session,
    permissions,
    async open({ signal, assertCurrent }) {
      assertCurrent()
      const executable = app.isPackaged
        ? await findInBundle(app.interpreter, driver)
        : await findInFolder(process.env.QUILLMAR_MAC_COMPUTER_RESOURCE_DIRECTORY ?? '', driver)
      assertCurrent()
      return startComputerDriver({ platform: app.platform, executable, bundleId, permissions, signal, assertCurrent })
    },
  }
}
