import { digestOf } from '#machine/digest.ts'
import type { App } from '#platform/contract.ts'
import type { ChannelIdentity } from '#shared/channel-identity.ts'
import { type BackgroundStartup, resolveBackgroundStartup } from '../../login-services/resolve.ts'
import { mainProfileDirectory } from '../host/start-host.ts'

/** How the Local agents of one person start at login. */
export function resolveLocalStartup(
  app: App,
  { channel, bundleId }: ChannelIdentity,
  hasRuntime: boolean,
): Promise<BackgroundStartup> {
  const userData = app.folder('userData')
  return resolveBackgroundStartup({
    kind: 'local-agents',
    profile: {
      channel,
      scope: digestOf(JSON.stringify([channel, userData])),
      dataDirectory: mainProfileDirectory(userData),
    },
    args: ['--local-agent-background', `--device-app-data=${app.folder('applicationData')}`],
    packaged: app.isPackaged && hasRuntime,
    executable: app.launcher,
    home: app.folder('home'),
    bundleId,
    appImage: process.env.APPIMAGE,
    passwordStore: app.switchValue('password-store'),
  })
}
