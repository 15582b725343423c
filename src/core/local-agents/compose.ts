import type { LocalAgentOperations } from '#bridge/local-agents.ts'
import { ignoreFailure } from '../ignore-failure.ts'
import type { BridgeHandler, CoreServices, Neighbour } from '../neighbours.ts'
import type { LocalAgentServices } from './services.ts'
import { isLocalStartupEnabled } from './startup/marker.ts'

const operations: readonly (keyof LocalAgentOperations)[] = [
  'localAgents.request',
  'localAgentStartup.status',
  'localAgentStartup.set',
  'localQuillmarInference.status',
  'localQuillmarInference.connect',
  'localMcpOAuth.connect',
  'localMcpOAuth.status',
  'localMcpOAuth.cancel',
  'browseLocalAgentFolder',
  'editLocalMcpConfiguration',
  'attachLocalAgentFiles',
  'importLocalAgentFile',
  'previewLocalAgentFile',
  'saveLocalAgentFile',
  'exportLocalAgent',
  'hostedCodex.request',
  'hostedCodex.relayDevice',
]

/** The Local agents' place in the core. Their code is read with the first request, since most starts need none of it. */
export function composeLocalAgents(core: CoreServices): Neighbour {
  if (!core.runtime) return {}
  let loaded: LocalAgentServices | null = null
  let loading: Promise<LocalAgentServices> | null = null
  let locked: Promise<void> = Promise.resolve()

  /** A start that failed is tried again by whoever asks next. */
  const load = () =>
    (loading ??= import('./services.ts')
      .then(({ createLocalAgentServices }) => (loaded = createLocalAgentServices(core)))
      .catch((error: unknown) => {
        loading = null
        throw error
      }))

  /** Once in each run: an update, or the system, may have taken the service away. */
  async function reconcileStartup(): Promise<void> {
    if (!(await isLocalStartupEnabled(core.platform.app.folder('userData')))) return
    await (await load()).startup.reconcile()
  }
  let isReconciled = false

  const handlerOf =
    (name: keyof LocalAgentOperations): BridgeHandler =>
    async (caller, ...args) =>
      (await load()).handlers![name]!(caller, ...args)

  const offered = core.platform.screenControl ? [...operations, 'requestLocalComputerPermission' as const] : operations

  return {
    handlers: Object.fromEntries(offered.map((name) => [name, handlerOf(name)])),
    sessionSteps: {
      resumeHostedCodex: () => loaded?.resumeHostedCodex(),
      lockInference() {
        locked = loaded?.changeSignIn() ?? locked
      },
      closeCoordinationListener: () => loaded?.closeCoordination(),
      closeMcpSignIns: () => loaded?.closeMcpSignIns(),
    },
    signedOut: () => locked,
    beforeSessionClear: async () => loaded?.closeHostedCodex(),
    sessionKept: () => loaded?.resumeHostedCodex(),
    connectDevice() {
      if (!isReconciled) ignoreFailure(reconcileStartup())
      isReconciled = true
    },
    closePageWork: () => loaded?.closePageWork(),
    // An update replaces the host's program too, also when this run never asked for it.
    async prepareUpdate() {
      const services = await load()
      await services.startup.pauseForUpdate()
      await services.stop(true)
    },
    async recoverUpdate() {
      loaded?.resume()
      await loaded?.startup.reconcile()
    },
    beforeQuit: async () => loaded?.stop(),
    willQuit: () => loaded?.end(),
  }
}
