import { existsSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { channelDirectory } from '#machine/device/profile.ts'
import { createLocalHostClient } from '#machine/local-agents/client.ts'
import { resolveLocalProfile } from '#machine/local-agents/profile.ts'
import type { Platform } from '#platform/contract.ts'
import { removeLocalDeviceConnections } from '../device/removal/remove-channel.ts'
import { createLocalAgentHost } from '../local-agents/host/handle.ts'
import { mainProfileDirectory } from '../local-agents/host/start-host.ts'
import { createProviderKeyStore } from '../local-agents/provider-keys.ts'
import { resolveLocalStartup } from '../local-agents/startup/installation.ts'
import { createLocalStartup } from '../local-agents/startup/startup.ts'
import { runCommand } from '../login-services/run-command.ts'
import { nameApplication } from '../setup/application-setup.ts'
import { createProtectedStorage } from '../setup/protected-storage.ts'

const attention =
  'Quillmar could not confirm that every background service was removed. Device connections for this app channel are paused. Unknown files and jobs were preserved. Finish device cleanup before reconnecting this computer.'

/** Leaves nothing behind that runs or starts, before the application's files go. */
export async function runUninstall(platform: Platform): Promise<void> {
  const { app } = platform
  const identity = nameApplication(platform)
  const protection = createProtectedStorage(platform.secretStore, app.platform, { onlyExistingKey: true })
  const userData = app.folder('userData')

  // A package is removed for everybody, and some have never opened the application.
  const { channel } = identity
  const devices = channelDirectory({ appData: app.folder('applicationData'), channel })
  if (!existsSync(userData) && !existsSync(devices)) process.exit(0)

  async function removeLocalAgents(): Promise<void> {
    const directory = mainProfileDirectory(userData)
    if (!existsSync(directory)) return
    const localHost = createLocalAgentHost({
      userData,
      nodeExecutable: app.interpreter,
      runtime: null,
      keys: createProviderKeyStore(join(directory, 'provider-keys'), protection),
    })
    const startup = createLocalStartup({
      userData,
      client: createLocalHostClient(await resolveLocalProfile(directory)),
      installation: () => resolveLocalStartup(app, identity, false),
    })
    try {
      await startup.uninstall()
    } finally {
      await localHost.shutdown(true)
    }
  }

  const [connections, localAgents] = await Promise.allSettled([
    removeLocalDeviceConnections(app, identity, { protection }),
    removeLocalAgents(),
  ])
  const failures = [connections, localAgents].flatMap((one) =>
    one.status === 'rejected' ? [one.reason as unknown] : [],
  )
  for (const failure of failures) console.error(failure)
  let isClean = failures.length === 0 && connections.status === 'fulfilled' && connections.value.complete
  // Whoever removes a package waits for its scripts, perhaps without a screen.
  if (!isClean) console.error(attention)

  if (app.platform === 'win32' && app.isPackaged && app.arguments[0] === '--squirrel-uninstall') {
    const program = app.interpreter
    const updater = join(dirname(program), '..', 'Update.exe')
    const { code } = await runCommand(updater, [`--removeShortcut=${basename(program)}`])
    isClean &&= code === 0
  }
  process.exit(isClean ? 0 : 1)
}
