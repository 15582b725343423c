import { posix, win32 } from 'node:path'
import type { DeviceProfile } from '#machine/device/profile.ts'

/** What runs without the window: the link of this computer to the organization, or the Local agents. */
export type LoginServiceKind = 'device' | 'local-agents'

export type LoginServiceProfile = Pick<DeviceProfile, 'channel' | 'scope' | 'dataDirectory'>

export interface LoginServiceCommand {
  readonly file: string
  readonly args: readonly string[]
  /** Of a Windows installation, which keeps each version in a folder of its own below it. */
  readonly squirrelRoot?: string | undefined
}

export interface LoginServiceInput {
  readonly profile: LoginServiceProfile
  readonly kind: LoginServiceKind
  readonly command: LoginServiceCommand
  readonly home: string
  readonly bundleId: string
  /** The security identifier of the person, on Windows only. */
  readonly windowsSid?: string | undefined
}

/** The file that tells the operating system what to start at login. */
export interface LoginServiceDescriptor {
  readonly name: string
  /** Says in the file whose it is. What does not carry it is never touched. */
  readonly marker: string
  readonly path: string
  readonly content: string
}

export const namesOf = ({ kind, profile: { channel, scope } }: LoginServiceInput) => ({
  name: `com.quillmar.${kind}.${channel}.${scope.slice(0, 24)}`,
  marker: `Quillmar ${kind} startup scope=${scope}`,
  description: kind === 'device' ? 'Quillmar device background service' : 'Quillmar Local agents',
})

/** Throws what would break out of its line in a descriptor, or be found by chance. */
export function checkCommand({ command, home }: LoginServiceInput, platform: NodeJS.Platform): void {
  const { isAbsolute } = platform === 'win32' ? win32 : posix
  const isSafe =
    isAbsolute(command.file) &&
    isAbsolute(home) &&
    // oxlint-disable-next-line no-control-regex -- none of them may reach the descriptor
    [command.file, ...command.args].every((word) => !/[\x00-\x1f\x7f]/.test(word))
  if (!isSafe) throw new Error('Invalid background startup command')
}
