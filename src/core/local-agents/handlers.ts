import type { HostedCodexScope } from '#bridge/local-agents.ts'
import { isIdText, isObject } from '#shared/checks.ts'
import type { LocalHostMethod, SubmitInput } from '#shared/local-agents/methods.ts'
import type { MacComputerControl } from '../mac-computer/control.ts'
import { requestComputerPermission } from '../mac-computer/request-permission.ts'
import type { BridgeHandler, CoreServices, Neighbour, OwnDevice } from '../neighbours.ts'
import type { SignIn } from '../service/credentials.ts'
import { localAgentAnalyticsEvent } from './analytics.ts'
import type { BrowserCoordination } from './browser-coordination.ts'
import { createFileServices } from './files/file-services.ts'
import type { LocalAgentHost } from './host/handle.ts'
import { hasCatalog, mainProfileDirectory } from './host/start-host.ts'
import type { HostedCodexBinding, HostedCodexHosts } from './hosted-codex/hosts.ts'
import { checkScope, requestHostedCodex } from './hosted-codex/requests.ts'
import type { HostedInference } from './inference/hosted-inference.ts'
import type { McpSignIns } from './mcp/sign-in-attempts.ts'
import { checkPageMethod, createPageGate } from './page-gate.ts'
import type { ProviderKeyStore } from './provider-keys.ts'
import { createStartupSwitches } from './startup/page-switches.ts'
import type { LocalStartup } from './startup/startup.ts'

interface LocalAgentParts {
  readonly localHost: LocalAgentHost
  readonly keys: ProviderKeyStore
  readonly inference: HostedInference
  readonly hostedCodex: HostedCodexHosts
  readonly coordination: BrowserCoordination
  readonly signIns: McpSignIns
  readonly startup: LocalStartup
  readonly computer: MacComputerControl | null
  /** Without those of this sign-in a message to a hosted model would fail. */
  hostHasKeys(): Promise<void>
}

/** What each start asks for. Most people have no Local agents, and a host takes 70 MB. */
const withoutCatalog: Partial<Record<LocalHostMethod, unknown>> = { roster: [], takeDamagedFile: null }

/** What the page may ask of Local agents, and of the Codex conversations of cloud agents that live here. */
export function createLocalAgentHandlers(
  core: CoreServices,
  parts: LocalAgentParts,
): NonNullable<Neighbour['handlers']> {
  const { platform, credentials, generation } = core
  const { localHost, inference, hostedCodex, coordination, signIns } = parts
  const profileDirectory = mainProfileDirectory(platform.app.folder('userData'))
  const passGate = createPageGate(parts)
  const switches = createStartupSwitches({
    startup: parts.startup,
    ask: platform.questions.ask,
    assertSignedIn,
    isLeaving: core.isLeaving,
    ensureRunning: localHost.ensureRunning,
  })

  function assertSignedIn(): SignIn {
    const session = credentials()
    if (!session) throw new Error('Sign in to open Local agents')
    return session
  }

  function bindHostedCodex(scope: HostedCodexScope): HostedCodexBinding {
    assertSignedIn()
    if (core.isLeaving()) throw new Error('Wait for Desktop to finish restarting')
    return hostedCodex.bind(scope)
  }

  /** Another person's, or another organization's, says nothing about these conversations. */
  function deviceOf({ organizationId }: HostedCodexScope): OwnDevice | null {
    const device = core.ownDevice()
    return device?.userId === credentials()?.userId && device?.organizationId === organizationId ? device : null
  }

  async function submit(input: unknown): Promise<unknown> {
    const message = (isObject(input) ? input : {}) as unknown as SubmitInput
    const { threadId, operationId, text, attachments } = message
    const { signal } = assertSignedIn()
    const [desktopBrowser] = await Promise.all([coordination.endpointFor(String(threadId)), parts.hostHasKeys()])
    if (signal.aborted) throw new Error('Desktop sign-in changed before sending')
    return passGate('submit', { threadId, operationId, text, attachments, ...(desktopBrowser && { desktopBrowser }) })
  }

  /** Tells the page's analytics of a call that has succeeded. */
  async function withAnalytics<T>(method: LocalHostMethod, input: unknown, run: () => Promise<T>): Promise<T> {
    const madeFor = generation()
    const answer = await run()
    const event = generation() === madeFor ? localAgentAnalyticsEvent(method, input, answer) : null
    if (event) core.tellPage('onLocalAgentAnalytics', { ...event, generation: madeFor })
    return answer
  }

  const files = createFileServices({
    dialogs: platform.dialogs,
    scopeOf(scope) {
      if (scope === undefined) {
        const { signal } = assertSignedIn()
        const assertCurrent = () => {
          if (signal.aborted) throw new Error('Desktop sign-in changed while choosing files')
        }
        return { host: localHost.host, assertCurrent }
      }
      const { withClient, assertCurrent } = bindHostedCodex(checkScope(scope))
      return { host: { request: (...call) => withClient((host) => host.request(...call)) }, assertCurrent }
    },
  })

  return {
    async 'localAgents.request'(_, name, input) {
      assertSignedIn()
      const method = checkPageMethod(name)
      const isKept = !(method in withoutCatalog) || (await hasCatalog(profileDirectory))
      if (!isKept) return withoutCatalog[method]
      if (method === 'setBackground') return switches.setBackground(input)
      return withAnalytics(method, input, () => (method === 'submit' ? submit(input) : passGate(method, input)))
    },
    'localAgentStartup.status': switches.status,
    'localAgentStartup.set': (_, isEnabled) => switches.set(isEnabled),
    'localQuillmarInference.status'() {
      assertSignedIn()
      return inference.status()
    },
    'localQuillmarInference.connect'(_, model) {
      const session = assertSignedIn()
      return withAnalytics('saveQuillmarInference', { model }, async () => {
        await localHost.ensureRunning()
        return localHost.withClient((host) => inference.connect(session, host, model))
      })
    },
    'localMcpOAuth.connect'(_, threadId, serverName) {
      assertSignedIn()
      if (core.isLeaving()) throw new Error('Wait for Desktop to finish restarting before connecting')
      if (!isIdText(threadId) || !isIdText(serverName)) throw new Error('Choose an MCP server')
      return signIns.start(threadId, serverName)
    },
    'localMcpOAuth.status': (_, attemptId) => signIns.read(String(attemptId)),
    'localMcpOAuth.cancel': (_, attemptId) => signIns.close(String(attemptId)),
    requestLocalComputerPermission: (_, permission) =>
      requestComputerPermission(permission, platform, () => {
        assertSignedIn()
        if (core.isLeaving()) {
          throw new Error('Wait for Desktop to finish restarting before changing computer permissions')
        }
      }),
    'hostedCodex.request'(_, given, orletId, call) {
      const scope = checkScope(given)
      return requestHostedCodex({ binding: bindHostedCodex(scope), orletId, call, device: () => deviceOf(scope) })
    },
    'hostedCodex.relayDevice'(_, given) {
      const scope = checkScope(given)
      bindHostedCodex(scope)
      return deviceOf(scope)?.deviceId ?? null
    },
    ...(Object.fromEntries(
      Object.entries(files).map(([name, run]): [string, BridgeHandler] => [name, (_, ...args) => run(...args)]),
    ) as Neighbour['handlers']),
  }
}
