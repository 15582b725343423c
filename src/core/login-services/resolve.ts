import { lstat } from 'node:fs/promises'
import { posix } from 'node:path'
import { isMissing } from '#machine/private-files.ts'
import type { LoginServiceInput } from './descriptor.ts'
import type { LoginServiceInstaller } from './installer.ts'
import { createUnitInstaller, describeUnit, hasGraphicalSession } from './linux.ts'
import { createLaunchAgentInstaller, describeLaunchAgent, isInApplications } from './macos.ts'
import { type RunCommand, runCommand } from './run-command.ts'
import { createTaskInstaller, describeTask, findSquirrelRoot, readSid } from './windows.ts'

/** Whether this installation may start a service at login. */
export interface BackgroundStartup {
  readonly startup: LoginServiceInstaller | null
  /** Tells the person why there is none. */
  readonly unavailable: string
  /** Also removes what an earlier installation left. */
  remove(): Promise<void>
}

export interface BackgroundStartupOptions extends Pick<LoginServiceInput, 'profile' | 'kind' | 'home' | 'bundleId'> {
  readonly platform?: NodeJS.Platform
  readonly execute?: RunCommand
  readonly packaged: boolean
  readonly executable: string
  /** Of an application that is one file, which is mounted elsewhere at each start. */
  readonly appImage?: string | undefined
  /** The secret store that was chosen at this start. */
  readonly passwordStore?: string | undefined
  readonly args: readonly string[]
}

const notInstalled = 'Install Quillmar to enable background startup.'

async function isRealFile(path: string): Promise<boolean> {
  try {
    return (await lstat(path)).isFile()
  } catch (error) {
    if (isMissing(error)) return false
    throw error
  }
}

const resolution = (installer: LoginServiceInstaller, isEligible: boolean, unavailable: string): BackgroundStartup => ({
  startup: isEligible ? installer : null,
  unavailable,
  remove: installer.remove,
})

/** Where a program lies that is still there after the next start of the machine, and that systemd agrees to start. */
const isLasting = (path: string) =>
  !path.startsWith('/tmp/') && !path.startsWith('/var/tmp/') && !path.includes('/.mount_') && !/["\\]/.test(path)

async function resolveLinux(options: BackgroundStartupOptions, execute: RunCommand): Promise<BackgroundStartup> {
  const { packaged, executable, appImage, passwordStore, args } = options
  const file = appImage && posix.isAbsolute(appImage) ? appImage : executable
  const store = passwordStore === undefined ? [] : [`--password-store=${passwordStore}`]
  const descriptor = describeUnit({ ...options, command: { file, args: [...args, ...store] } })
  const installer = createUnitInstaller(descriptor, execute)
  const isInstalled = packaged && isLasting(file) && (await isRealFile(file))
  if (!isInstalled) return resolution(installer, false, notInstalled)
  return resolution(
    installer,
    await hasGraphicalSession(execute),
    'This desktop does not tell when you sign in, so background startup is unavailable.',
  )
}

async function resolveMac(options: BackgroundStartupOptions, execute: RunCommand): Promise<BackgroundStartup> {
  const { packaged, executable, args, home } = options
  const descriptor = describeLaunchAgent({ ...options, command: { file: executable, args } })
  const isEligible = packaged && isInApplications(executable, home) && (await isRealFile(executable))
  const unavailable = 'Move Quillmar to Applications to enable background startup.'
  return resolution(createLaunchAgentInstaller(descriptor, execute), isEligible, unavailable)
}

async function resolveWindows(options: BackgroundStartupOptions, execute: RunCommand): Promise<BackgroundStartup> {
  const { packaged, executable, args } = options
  const windowsSid = await readSid(execute)
  if (windowsSid === null) {
    return {
      startup: null,
      unavailable: 'Windows could not identify the current interactive user.',
      async remove() {
        throw new Error('Windows cannot confirm startup cleanup without the current user SID')
      },
    }
  }
  const squirrelRoot = await findSquirrelRoot(executable)
  const command = { file: executable, args, ...(squirrelRoot !== null && { squirrelRoot }) }
  const descriptor = describeTask({ ...options, command, windowsSid })
  const isEligible = packaged && squirrelRoot !== null && (await isRealFile(executable))
  return resolution(createTaskInstaller(descriptor, execute), isEligible, notInstalled)
}

/** Looks anew each time: the person may have moved or installed the application meanwhile. */
export async function resolveBackgroundStartup(options: BackgroundStartupOptions): Promise<BackgroundStartup> {
  const { platform = process.platform, execute = runCommand } = options
  switch (platform) {
    case 'linux':
      return resolveLinux(options, execute)
    case 'darwin':
      return resolveMac(options, execute)
    case 'win32':
      return resolveWindows(options, execute)
    default:
      return {
        startup: null,
        unavailable: 'This operating system does not support background startup.',
        remove: async () => undefined,
      }
  }
}
