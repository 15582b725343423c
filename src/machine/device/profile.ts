import { tmpdir } from 'node:os'
import { join, posix, win32 } from 'node:path'
import type { Channel } from '#shared/channel-identity.ts'
import { channels } from '#shared/channel-identity.ts'
import { isOneOf, utf8Length } from '#shared/checks.ts'
import { isLoopbackHost } from '#shared/web-address.ts'
import { digestOf } from '../digest.ts'

/**
 * Where this computer keeps its connection to one service, and where its device service listens. Every process derives
 * the same profile from the same three values, to the byte.
 */
export interface DeviceProfile {
  readonly appData: string
  readonly channel: Channel
  readonly apiOrigin: string
  readonly scope: string
  readonly dataDirectory: string
  readonly runtimeDirectory: string
  readonly endpoint: string
}

/** The canonical origin of a service that a device may belong to. */
export function validateDeviceOrigin(origin: string, channel: Channel): string {
  if (!isOneOf(channels, channel)) throw new Error('Invalid device channel')
  const url = new URL(origin)
  const isPlain = !url.username && !url.password && !url.search && !url.hash && url.pathname === '/'
  const isLocal = channel === 'dev' && url.protocol === 'http:' && isLoopbackHost(url.hostname)
  if (!isPlain || !(url.protocol === 'https:' || isLocal)) {
    throw new Error('Use an HTTPS backend origin, or loopback HTTP for development')
  }
  return url.origin
}

/** The folder that holds the profiles of one channel. */
export const channelDirectory = ({ appData, channel }: Pick<DeviceProfile, 'appData' | 'channel'>): string =>
  join(appData, 'Quillmar Devices', channel)

const longestEndpoint = 103

export function createDeviceProfile(
  given: Pick<DeviceProfile, 'appData' | 'channel' | 'apiOrigin'>,
  platform: NodeJS.Platform = process.platform,
): DeviceProfile {
  const { channel } = given
  const apiOrigin = validateDeviceOrigin(given.apiOrigin, channel)
  const paths = platform === 'win32' ? win32 : posix
  if (!given.appData || !paths.isAbsolute(given.appData)) {
    throw new Error('An absolute OS-user application-data directory is required')
  }
  const appData = paths.resolve(given.appData)
  const scope = digestOf(JSON.stringify([appData, channel, apiOrigin]))
  const short = scope.slice(0, 24)
  // A login service may have another temporary folder than the desktop.
  const runtimeRoot = platform === 'win32' ? tmpdir() : '/tmp'
  const runtimeDirectory = paths.join(runtimeRoot, `quillmar-device-${short}`)
  const endpoint =
    platform === 'win32' ? `\\\\.\\pipe\\quillmar-device-${scope}` : paths.join(runtimeDirectory, 'control.sock')
  if (platform !== 'win32' && utf8Length(endpoint) > longestEndpoint) {
    throw new Error('Device IPC path is too long; use a shorter private runtime root')
  }
  return Object.freeze({
    appData,
    channel,
    apiOrigin,
    scope,
    dataDirectory: paths.join(appData, 'Quillmar Devices', channel, short),
    runtimeDirectory,
    endpoint,
  })
}

/** What the login service starts the application with. */
export const deviceBackgroundArguments = ({ apiOrigin, appData }: DeviceProfile): readonly string[] => [
  '--device-background',
  `--device-origin=${apiOrigin}`,
  `--device-app-data=${appData}`,
]
