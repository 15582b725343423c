import { digestOf } from '#machine/digest.ts'
import type { App } from '#platform/contract.ts'
import type { ChannelIdentity } from '#shared/channel-identity.ts'
import { installationOf } from '../../login-services/installation.ts'
import { type BackgroundStartup, resolveBackgroundStartup } from '../../login-services/resolve.ts'
import { mainProfileDirectory } from '../host/start-host.ts'

/** How the Local agents of one person start at login. */
export function resolveLocalStartup(
  app: App,
  identity: ChannelIdentity,
  hasRuntime: boolean,
): Promise<BackgroundStartup> {
  const { channel } = identity
  const userData = app.folder('userData')
  const installation = installationOf(app, identity)
  return resolveBackgroundStartup({
    ...installation,
    kind: 'local-agents',
    profile: {
      channel,
      scope: digestOf(JSON.stringify([channel, userData])),
      dataDirectory: mainProfileDirectory(userData),
    },
    args: ['--local-agent-background', `--device-app-data=${app.folder('applicationData')}`],
    packaged: installation.packaged && hasRuntime,
  })
}
