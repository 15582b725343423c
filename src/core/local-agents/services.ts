import { join } from 'node:path'
import type { HostedCodexScope } from '#bridge/local-agents.ts'
import type { BridgeHandler } from '#core/bridge/answer-calls.ts'
import { ignoreFailure } from '../ignore-failure.ts'
import type { CoreServices, Neighbour, OwnDevice } from '../neighbours.ts'
import { isSameSession } from '../session/credentials.ts'
import { pause } from '#shared/clock.ts'
import type { LocalHostMethod, SubmitInput } from '#shared/local-agents/methods.ts'
import { isIdText, isObject } from '#shared/checks.ts'
import { localAgentAnalyticsEvent } from './analytics.ts'
import { leadsToDebugging } from '../browser/person/connect-browser.ts'
import { browserProfileLocations } from '../browser/person/profiles.ts'
import { createBrowserCoordination } from './browser-coordination.ts'
import { createFileServices } from './files/file-services.ts'
import { createLocalAgentHost } from './host/handle.ts'
import { mainProfileDirectory } from './host/start-host.ts'
import { createHostedCodexHosts, type HostedCodexBinding } from './hosted-codex/hosts.ts'
import { checkScope, requestHostedCodex } from './hosted-codex/requests.ts'
import { createHostedInference } from './inference/hosted-inference.ts'
import { createMcpSignIns } from './mcp/sign-in-attempts.ts'
import { createMcpSignInKey } from './mcp/sign-in-key.ts'
import { checkPageMethod, createPageGate } from './page-gate.ts'
import { createProviderKeyStore } from './provider-keys.ts'
import { resolveLocalStartup } from './startup/installation.ts'
import { createStartupSwitches } from './startup/page-switches.ts'
import { createLocalStartup } from './startup/startup.ts'

const closingSignInMs = 1_000

/** Everything that Local agents need of the core, wired to each other. Loaded when somebody first asks for them. */
export function createLocalAgentServices(core: CoreServices) {
  const { platform, credentials, generation } = core
  const userData = platform.app.folder('userData')
  const keys = createProviderKeyStore(join(mainProfileDirectory(userData), 'provider-keys'), core.protection)
  const inference = createHostedInference({ origin: core.origin, credentials, fetch: core.fetch })
  const hostOptions = { userData, nodeExecutable: platform.app.interpreter, runtime: core.runtime }
  const localHost = createLocalAgentHost({
    ...hostOptions,
    keys,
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
  const coordination = createBrowserCoordination(core.browserViews, generation, (url) =>
    leadsToDebugging(browsers, url),
  )
  const signIns = createMcpSignIns(localHost.host, platform.opener.openAddress)
  /** Without those of this sign-in a message to a hosted model would fail. */
  let hostHasKeys: Promise<void> = Promise.resolve()
  const passGate = createPageGate({ localHost, keys, inference })

  function assertSignedIn(): void {
    if (!credentials()) throw new Error('Sign in to open Local agents')
  }

  const startup = createLocalStartup({
    userData,
    client: localHost.host,
    installation: () => resolveLocalStartup(platform.app, core.identity, core.runtime !== null),
  })
  const switches = createStartupSwitches({
    startup,
    ask: platform.questions.ask,
    assertSignedIn,
    isLeaving: core.isLeaving,
    ensureRunning: localHost.ensureRunning,
  })

  /** For as long as the same person is signed in to the same organization. */
  function rememberSignIn(changed: string): () => void {
    assertSignedIn()
    const session = credentials()
    const madeFor = generation()
    return () => {
      if (!isSameSession(credentials(), session) || generation() !== madeFor) throw new Error(changed)
    }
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

  async function changeKeys(): Promise<void> {
    await localHost.lockHostedInference(inference.revoke())
    if (credentials()?.organizationId) await localHost.refreshHostedInference()
  }

  async function submit(input: unknown): Promise<unknown> {
    const message = (isObject(input) ? input : {}) as unknown as SubmitInput
    const { threadId, operationId, text, attachments } = message
    const assertCurrent = rememberSignIn('Desktop sign-in changed before sending')
    const [desktopBrowser] = await Promise.all([coordination.endpointFor(String(threadId)), hostHasKeys])
    assertCurrent()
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
        const assertCurrent = rememberSignIn('Desktop sign-in changed while choosing files')
        return { host: localHost.host, assertCurrent }
      }
      const { withClient, assertCurrent } = bindHostedCodex(checkScope(scope))
      return { host: { request: (...call) => withClient((host) => host.request(...call)) }, assertCurrent }
    },
  })

  const handlers: Neighbour['handlers'] = {
    'localAgents.request'(_, name, input) {
      assertSignedIn()
      const method = checkPageMethod(name)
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
      assertSignedIn()
      return withAnalytics('saveQuillmarInference', { model }, async () => {
        await localHost.ensureRunning()
        return localHost.withClient((host) => inference.connect(host, model))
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
