import { execFile } from 'node:child_process'
import { readFile, realpath } from 'node:fs/promises'
import { basename, dirname, isAbsolute, join } from 'node:path'
import { promisify } from 'node:util'
import { fileDigest, isDigest } from '#machine/digest.ts'
import type { Platform, ScreenDriver } from '#platform/contract.ts'
import { isObject } from '#shared/checks.ts'
import { parseJson } from '#shared/readers.ts'
import type { MacComputerAccess } from './access.ts'
import { findDriverProgram, startComputerDriver } from './driver-host.ts'
import { createSessionMonitor } from './session-monitor.ts'

const signatureLimitMs = 30_000
const isVersion = (text: string) => /^\d+\.\d+\.\d+(-[a-z\d.-]+)?$/i.test(text)

export async function checkDriverResource(folder: string, { driverVersion, archiveSha256 }: ScreenDriver['source']) {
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
async function findInBundle(program: string, { resourceName, source }: ScreenDriver): Promise<string> {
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

async function findInFolder(folder: string, { source }: ScreenDriver): Promise<string> {
  const { executable, executableSha256 } = await checkDriverResource(folder, source)
  if ((await fileDigest(executable)) !== executableSha256) throw new Error('Computer driver resource is damaged')
  return executable
}

/** Null where the platform offers no control of the screen. */
export function createMacComputerAccess(
  { app, screenControl }: Pick<Platform, 'app' | 'screenControl'>,
  bundleId: string,
): MacComputerAccess | null {
  if (!screenControl) return null
  const { driver, permissions } = screenControl
  return {
    session: createSessionMonitor(screenControl),
    permissions,
    async open({ signal, assertCurrent }) {
      assertCurrent()
      const executable = app.isPackaged
        ? await findInBundle(app.interpreter, driver)
        : await findInFolder(process.env.QUILLMAR_MAC_COMPUTER_RESOURCE_DIRECTORY ?? '', driver)
      assertCurrent()
      return startComputerDriver({ executable, bundleId, permissions, signal, assertCurrent })
    },
  }
}
