import type { App } from '#platform/contract.ts'
import type { ChannelIdentity } from '#shared/channel-identity.ts'
import { deviceBackgroundArguments, type DeviceProfile } from '#machine/device/profile.ts'
import { installationOf } from '../../login-services/installation.ts'
import { type BackgroundStartup, resolveBackgroundStartup } from '../../login-services/resolve.ts'

/** How the device service of one profile starts at login. */
export const resolveDeviceStartup = (
  app: App,
  identity: ChannelIdentity,
  profile: DeviceProfile,
): Promise<BackgroundStartup> =>
  resolveBackgroundStartup({
    ...installationOf(app, identity),
    kind: 'device',
    profile,
    args: deviceBackgroundArguments(profile),
  })
