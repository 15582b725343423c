import type { App } from '#platform/contract.ts'
import type { ChannelIdentity } from '#shared/channel-identity.ts'
import type { BackgroundStartupOptions } from './resolve.ts'

/** What every service that starts at login has to know of this installation. */
export const installationOf = (
  app: App,
  { bundleId }: ChannelIdentity,
): Omit<BackgroundStartupOptions, 'kind' | 'profile' | 'args'> => ({
  packaged: app.isPackaged,
  executable: app.launcher,
  home: app.folder('home'),
  bundleId,
  appImage: process.env.APPIMAGE,
  passwordStore: app.switchValue('password-store'),
})
