import { join } from 'node:path'
import { ignoreFailure } from '../ignore-failure.ts'
import { createMacComputerControl } from '../mac-computer/control.ts'
import { createMacComputerAccess } from '../mac-computer/driver-resource.ts'
import type { CoreServices } from '../neighbours.ts'
import { pause } from '#shared/clock.ts'
import { leadsToDebugging } from '../browser/person/connect-browser.ts'
import { browserProfileLocations } from '../browser/person/profiles.ts'
import { createBrowserCoordination } from './browser-coordination.ts'
import { createLocalAgentHandlers } from './handlers.ts'
import { createLocalAgentHost } from './host/handle.ts'
import { mainProfileDirectory } from './host/start-host.ts'
import { createHostedCodexHosts } from './hosted-codex/hosts.ts'
import { createHostedInference } from './inference/hosted-inference.ts'
import { createMcpSignIns } from './mcp/sign-in-attempts.ts'
import { createMcpSignInKey } from './mcp/sign-in-key.ts'
import { createProviderKeyStore } from './provider-keys.ts'
import { resolveLocalStartup } from './startup/installation.ts'
import { createLocalStartup } from './startup/startup.ts'

const closingSignInMs = 1_000

/** Everything that Local agents need of the core, wired to each other. Loaded when somebody first asks for them. */
export function createLocalAgentServices(core: CoreServices) {
  const { platform, credentials, generation } = core
  const userData = platform.app.folder('userData')
  const keys = createProviderKeyStore(join(mainProfileDirectory(userData), 'provider-keys'), core.protection)
  const inference = createHostedInference({ origin: core.origin, credentials, fetch: core.fetch })
  const computerAccess = createMacComputerAccess(platform, core.identity.bundleId)
  const computer = computerAccess && createMacComputerControl(computerAccess)
  const hostOptions = {
    userData,
    nodeExecutable: platform.app.interpreter,
    runtime: core.runtime,
    findProxy: core.findProxy,
  }
  const localHost = createLocalAgentHost({
    ...hostOptions,
    keys,
    computer,
    restoreHostedInference: inference.restore,
    unlockMcpSignIns: createMcpSignInKey(join(mainProfileDirectory(userData), 'mcp-sign-ins.key'), core.protection),
  })
  const hostedCodex = createHostedCodexHosts({
    folder: join(userData, 'hosted-codex'),
    origin: core.origin,
    credentials,
    generation,
    open: (profileDirectory) => createLocalAgentHost({ ...hostOptions, profileDirectory }),
  })
  const browsers = browserProfileLocations(platform.app.platform, platform.app.folder('home'), process.env)
  const coordination = createBrowserCoordination(core.browserViews, credentials, (url) =>
    leadsToDebugging(browsers, url),
  )
  const signIns = createMcpSignIns(localHost.host, platform.opener.openAddress)
  /** Without those of this sign-in a message to a hosted model would fail. */
  let hostHasKeys: Promise<void> = Promise.resolve()

  const startup = createLocalStartup({
    userData,
    client: localHost.host,
    installation: () => resolveLocalStartup(platform.app, core.identity, core.runtime !== null),
  })

  async function changeKeys(): Promise<void> {
    await localHost.lockHostedInference(inference.revoke())
    if (credentials()?.organizationId) await localHost.refreshHostedInference()
  }

  const handlers = createLocalAgentHandlers(core, {
    localHost,
    keys,
    inference,
    hostedCodex,
    coordination,
    signIns,
    startup,
    computer,
    async hostHasKeys() {
      await hostHasKeys
      await localHost.ensureRunning()
    },
  })

  return {
    handlers,
    closePageWork() {
      coordination.close()
      ignoreFailure(signIns.close())
    },
    closeCoordination: coordination.close,
    closeMcpSignIns: () => ignoreFailure(signIns.close()),
    /** The keys of the old sign-in end at once; those of the new one begin when the old are locked. */
    changeSignIn(): Promise<void> {
      coordination.close()
      // Signed out, nobody could turn it off any more.
      ignoreFailure(computer?.close())
      hostHasKeys = changeKeys().catch(() => undefined)
      return hostHasKeys
    },
    async stop(force = false): Promise<void> {
      coordination.close()
      const signInClosed = signIns.close()
      const revoked = inference.revoke()
      const hostedClosed = hostedCodex.close()
      ignoreFailure(hostedClosed)
      if (localHost.isUsed) await localHost.lockHostedInference(revoked).catch(() => undefined)
      // A host that goes on alone must not keep the port of a sign-in.
      await Promise.race([signInClosed, pause(closingSignInMs)])
      if (localHost.isUsed || force) await localHost.shutdown(force)
      await hostedClosed
    },
    closeHostedCodex: hostedCodex.close,
    resumeHostedCodex: hostedCodex.resume,
    resume() {
      localHost.resume()
      hostedCodex.resume()
    },
    startup,
    end() {
      coordination.close()
      ignoreFailure(inference.revoke())
    },
  }
}

export type LocalAgentServices = ReturnType<typeof createLocalAgentServices>
