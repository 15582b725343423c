import type { App } from '#platform/contract.ts'
import type { ChannelIdentity } from '#shared/channel-identity.ts'
import { deviceBackgroundArguments, type DeviceProfile } from '#machine/device/profile.ts'
import { type BackgroundStartup, resolveBackgroundStartup } from '../../login-services/resolve.ts'

/** How the device service of one profile starts at login. */
export const resolveDeviceStartup = (
  app: App,
  { bundleId }: ChannelIdentity,
  profile: DeviceProfile,
): Promise<BackgroundStartup> =>
  resolveBackgroundStartup({
    kind: 'device',
    profile,
    args: deviceBackgroundArguments(profile),
    packaged: app.isPackaged,
    executable: app.launcher,
    home: app.folder('home'),
    bundleId,
    appImage: process.env.APPIMAGE,
    passwordStore: app.switchValue('password-store'),
  })
