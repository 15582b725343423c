import type { LocalAgentOperations } from '#bridge/local-agents.ts'
import type { BridgeHandler } from '#core/bridge/answer-calls.ts'
import type { CoreServices, Neighbour } from '../neighbours.ts'
import type { LocalAgentServices } from './services.ts'

const operations: readonly (keyof LocalAgentOperations)[] = [
  'localAgents.request',
  'localQuillmarInference.status',
  'localQuillmarInference.connect',
  'browseLocalAgentFolder',
  'editLocalMcpConfiguration',
  'attachLocalAgentFiles',
  'importLocalAgentFile',
  'previewLocalAgentFile',
  'saveLocalAgentFile',
  'exportLocalAgent',
]

/** The Local agents' place in the core. Their code is read with the first request, since most starts need none of it. */
export function composeLocalAgents(core: CoreServices): Neighbour {
  if (!core.runtime) return {}
  let loaded: LocalAgentServices | null = null
  let loading: Promise<LocalAgentServices> | null = null
  let locked: Promise<void> = Promise.resolve()

  async function load(): Promise<LocalAgentServices> {
    const { createLocalAgentServices } = await import('./services.ts')
    return (loaded = createLocalAgentServices(core))
  }

  const handlerOf =
    (name: keyof LocalAgentOperations): BridgeHandler =>
    async (caller, ...args) => {
      const { handlers } = await (loading ??= load())
      return handlers![name]!(caller, ...args)
    }

  return {
    handlers: Object.fromEntries(operations.map((name) => [name, handlerOf(name)])),
    sessionSteps: {
      lockInference() {
        locked = loaded?.changeSignIn().catch(() => undefined) ?? locked
      },
      closeCoordinationListener: () => loaded?.closePageWork(),
    },
    signedOut: () => locked,
    closePageWork: () => loaded?.closePageWork(),
    // An update replaces the host's program too, also when this run never asked for it.
    prepareUpdate: async () => (await (loading ??= load())).stop(true),
    recoverUpdate: async () => loaded?.resume(),
    beforeQuit: async () => loaded?.stop(),
    willQuit: () => loaded?.end(),
  }
}
