import type { App } from '#platform/contract.ts'
import type { ChannelIdentity } from '#shared/channel-identity.ts'
import type { BackgroundStartupOptions } from './resolve.ts'

/** An AppImage leaves these variables to everything that is started inside it, such as a terminal's programs. */
const ownAppImage = ({ launcher }: App, { APPDIR, APPIMAGE }: NodeJS.ProcessEnv): string | undefined =>
  APPDIR && launcher.startsWith(`${APPDIR}/`) ? APPIMAGE : undefined

/** What every service that starts at login has to know of this installation. */
export const installationOf = (
  app: App,
  { bundleId }: ChannelIdentity,
): Omit<BackgroundStartupOptions, 'kind' | 'profile' | 'args'> => ({
  packaged: app.isPackaged,
  executable: app.launcher,
  home: app.folder('home'),
  bundleId,
  appImage: ownAppImage(app, process.env),
  passwordStore: app.switchValue('password-store'),
})
