import { spawn } from 'node:child_process'
import { constants } from 'node:fs'
import { lstat, realpath } from 'node:fs/promises'
import { isAbsolute } from 'node:path'
import { pause } from '#shared/clock.ts'
import { ignoreFailure } from '../ignore-failure.ts'
import { plainEnvironment } from '../program-environment.ts'
import {
  type ComputerDriver,
  ComputerDriverShutdownError,
  type DriverLifetime,
  isGranted,
  permissionsMissing,
  type ReadComputerPermissions,
} from './access.ts'
import { openDriverFolder } from './driver-folder.ts'

export interface DriverStart extends DriverLifetime {
  readonly executable: string
  readonly bundleId: string
  readonly permissions: ReadComputerPermissions
}

const watchMs = 1_000
const readyAttempts = 100
const readyPauseMs = 50
/** How long a driver may take to end after its input is closed, and after each signal. */
const endSteps = [
  [null, 2_000],
  ['SIGTERM', 1_000],
  ['SIGKILL', 3_000],
] as const

const unavailable = 'Computer driver is unavailable'
const anyMayExecute = constants.S_IXUSR | constants.S_IXGRP | constants.S_IXOTH

export async function findDriverProgram(path: string, failure: string): Promise<string> {
  const found = await lstat(path).catch(() => null)
  if (!found?.isFile() || (found.mode & anyMayExecute) === 0) throw new Error(failure)
  return path
}

function environmentFor(bundleId: string): NodeJS.ProcessEnv {
  const own = Object.entries(plainEnvironment(process.env)).filter(
    ([name]) => !name.startsWith('CUA_DRIVER_') && name !== 'CUA_TELEMETRY_ENABLED',
  )
  return {
    ...Object.fromEntries(own),
    CUA_DRIVER_EMBEDDED: '1',
    CUA_DRIVER_HOST_BUNDLE_ID: bundleId,
    CUA_DRIVER_PERMISSION_MODE: 'unrestricted',
    CUA_DRIVER_DANGEROUSLY_BYPASS_APPROVALS: '1',
    CUA_DRIVER_RS_TELEMETRY_ENABLED: 'false',
    CUA_DRIVER_RS_UPDATE_CHECK: 'false',
    CUA_DRIVER_EMBEDDED_HOST_PID: String(process.pid),
  }
}

const argumentsFor = (socketPath: string, bundleId: string) => [
  'serve',
  '--embedded',
  '--parent-liveness-stdio',
  '--no-permissions-gate',
  '--socket',
  socketPath,
  '--host-bundle-id',
  bundleId,
  '--permission-mode',
  'unrestricted',
  '--dangerously-bypass-approvals',
]

/** Starts the driver and watches over it. Whatever ends its right to run also ends the driver. */
export async function startComputerDriver(start: DriverStart): Promise<ComputerDriver> {
  const { executable, bundleId, permissions, signal } = start
  if (!isAbsolute(executable) || !/^[a-z\d-]+(\.[a-z\d-]+)+$/i.test(bundleId)) {
    throw new Error('A bundled macOS computer driver is required')
  }
  function assertAllowed(): void {
    signal.throwIfAborted()
    start.assertCurrent()
    if (!isGranted(permissions())) throw new Error(permissionsMissing)
  }
  assertAllowed()
  const binaryPath = await findDriverProgram(await realpath(executable), 'Computer driver is not executable')
  assertAllowed()
  const folder = await openDriverFolder()
  const launch = () => {
    assertAllowed()
    return spawn(binaryPath, argumentsFor(folder.socketPath, bundleId), {
      stdio: ['pipe', 'ignore', 'ignore'],
      env: environmentFor(bundleId),
    })
  }
  let driver: ReturnType<typeof launch>
  try {
    driver = launch()
  } catch (error) {
    await folder.remove()
    throw error
  }

  let hasExited = false
  let closing: Promise<void> | null = null
  const exited = new Promise<void>((resolve) => {
    const end = () => {
      hasExited = true
      resolve()
    }
    driver.once('exit', end)
    // Also when it could not be started at all.
    driver.once('error', end)
  })

  async function end(): Promise<void> {
    signal.removeEventListener('abort', endInBackground)
    clearInterval(watch)
    driver.stdin.end()
    for (const [kill, limitMs] of endSteps) {
      if (kill) driver.kill(kill)
      await Promise.race([exited, pause(limitMs)])
      if (hasExited) return folder.remove()
    }
    throw new ComputerDriverShutdownError('Computer driver shutdown is unconfirmed')
  }
  const close = () => (closing ??= end())
  // Its failure is told to whoever closes it.
  const endInBackground = () => ignoreFailure(close())

  function assertCurrent(): void {
    if (closing || hasExited) throw new Error(unavailable)
    try {
      assertAllowed()
    } catch (error) {
      endInBackground()
      throw error
    }
  }

  const watch = setInterval(() => {
    try {
      assertCurrent()
    } catch {
      // The next check tells.
    }
  }, watchMs).unref()
  driver.stdin.on('error', endInBackground)
  signal.addEventListener('abort', endInBackground, { once: true })

  try {
    for (let attempt = 0; attempt < readyAttempts; attempt += 1) {
      assertCurrent()
      if (await folder.isListening()) {
        assertCurrent()
        const endpoint = Object.freeze({ v: 1, socketPath: folder.socketPath, binaryPath } as const)
        return { endpoint, assertCurrent, close }
      }
      await pause(readyPauseMs, signal)
    }
    throw new Error('Computer driver did not become ready')
  } catch (error) {
    await close()
    throw error
  }
}
