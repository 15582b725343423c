import { join } from 'node:path'
import { createDeviceProfile, type DeviceProfile, validateDeviceOrigin } from '#machine/device/profile.ts'
import type { Platform } from '#platform/contract.ts'
import type { Channel } from '#shared/channel-identity.ts'
import { type BackgroundConnection, openBackgroundConnection } from '../device/background/connection.ts'
import { createMacComputerAccess } from '../mac-computer/driver-resource.ts'
import { createComputerOwnerFactory } from '../mac-computer/owner.ts'
import type { ShippedRuntime } from '../runtime-archive/pin.ts'
import { createProxyLookup } from '../service/proxies.ts'
import { nameApplication } from '../setup/application-setup.ts'
import { createProtectedStorage } from '../setup/protected-storage.ts'
import { followComputer } from './device-icon.ts'
import { openApplication } from './open-application.ts'

const originSwitch = '--device-origin='

function originIn(args: readonly string[], channel: Channel): string {
  const [given, ...more] = args.filter((argument) => argument.startsWith(originSwitch))
  if (given === undefined || more.length > 0) throw new Error('A background device origin is required')
  return validateDeviceOrigin(given.slice(originSwitch.length), channel)
}

/**
 * Keeps this computer connected while no window is open, with an icon that says so and ends it. A failure of the start
 * ends it for good; when the service is lost, the exit code has the system start it again.
 */
export function runDeviceBackground(platform: Platform, runtime: ShippedRuntime | null): void {
  const { app } = platform
  const identity = nameApplication(platform)
  const profile: DeviceProfile = createDeviceProfile({
    appData: app.folder('applicationData'),
    channel: identity.channel,
    apiOrigin: originIn(app.arguments, identity.channel),
  })
  const ending = new AbortController()
  const isEnding = () => ending.signal.aborted
  let opening: Promise<BackgroundConnection | null> = Promise.resolve(null)
  let removeIcon = () => undefined as void

  async function end(exitCode: number, stopsAll = false): Promise<void> {
    if (isEnding()) return
    ending.abort(new Error('The background device process is ending'))
    let code = exitCode
    try {
      const connection = await opening.catch(() => null)
      await (stopsAll ? connection?.stopAll() : connection?.close())
    } catch (error) {
      console.error(error)
      code = 1
    }
    removeIcon()
    process.exit(code)
  }

  async function showIcon(connection: BackgroundConnection): Promise<void> {
    let following: ReturnType<typeof followComputer> | null = null
    const icon = await platform.tray.open({
      title: identity.name,
      picture: join(app.folder('resources'), 'tray', `${identity.icon}.png`),
      clicked: () => following?.open(),
    })
    removeIcon = icon.remove
    if (isEnding()) return
    following = followComputer({
      name: identity.name,
      icon,
      screen: platform.screenControl ? connection : null,
      open: () => openApplication(app, profile.apiOrigin),
      stopAll: () => void end(0, true),
    })
    removeIcon = () => {
      following?.end()
      icon.remove()
    }
  }

  async function start(): Promise<void> {
    opening = openBackgroundConnection({
      profile,
      runtime,
      protection: createProtectedStorage(platform.secretStore, app.platform, { onlyExistingKey: true }),
      executable: app.interpreter,
      findProxy: createProxyLookup(process.env, platform.network),
      computerFactory: createComputerOwnerFactory(createMacComputerAccess(platform, identity.bundleId)),
      signal: ending.signal,
      lost: () => void end(1),
    })
    const connection = await opening
    if (!connection) return end(0)
    // A desktop that shows no icons is no reason to disconnect.
    await showIcon(connection).catch((error: unknown) => console.warn(error))
  }

  app.onBeforeQuit((request) => {
    request.cancel()
    void end(0)
  })
  start().catch((error: unknown) => {
    console.error(error)
    return end(0)
  })
}
