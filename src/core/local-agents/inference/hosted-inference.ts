import type { HostedInferenceStatus } from '#bridge/local-agents.ts'
import { digestOf } from '#machine/digest.ts'
import { LocalHostError } from '#machine/local-agents/client.ts'
import { createSerialQueue, type SerialQueue } from '#shared/serial-queue.ts'
import type { LocalHostRequester } from '#shared/local-agents/methods.ts'
import { type InferenceConnection, isHostedModelList } from '#shared/local-agents/records.ts'
import type { Fetch } from '../../service/platform-fetch.ts'
import { bearer, type ReadCredentials, type SignIn } from '../../service/credentials.ts'
import { createInferenceBridge, type InferenceBridge } from './bridge.ts'

interface Scope {
  /** Names the sign-in without telling anything of it. */
  readonly scope: string
  readonly url: string
  readonly token: string
  /** Fires when this sign-in ends. */
  readonly signal: AbortSignal
}

/** The service's own models for Local agents, through a bridge of this process for each model. */
export interface HostedInference {
  status(): Promise<HostedInferenceStatus>
  connect(session: SignIn, host: LocalHostRequester, model: unknown): Promise<InferenceConnection>
  /** Gives a host the models of this sign-in again; those of others stay locked. */
  restore(host: LocalHostRequester): Promise<void>
  /** Closes the bridge of a connection around its removal. */
  disconnect<T>(host: LocalHostRequester, id: unknown, remove: () => Promise<T>): Promise<T>
  /** Ends every bridge, and gives the keys that worked there. */
  revoke(): Promise<readonly string[]>
}

const modelListLimitMs = 15_000

export function createHostedInference(options: {
  readonly origin: string
  readonly credentials: ReadCredentials
  readonly fetch: Fetch
}): HostedInference {
  const { origin, credentials, fetch } = options
  const bridges = new Map<string, Promise<InferenceBridge>>()
  const queues = new Map<string, SerialQueue>()
  let epoch = new AbortController()

  function currentScope(session = credentials()): Scope | null {
    if (!session?.organizationId || session.signal.aborted) return null
    const { token, userId, organizationId } = session
    return {
      scope: digestOf(JSON.stringify([origin, userId, organizationId])),
      url: `${origin}/api/v1/organizations/${encodeURIComponent(organizationId)}/desktop_local_agent/`,
      token,
      signal: epoch.signal,
    }
  }

  async function readModels(scope: Scope) {
    const response = await fetch(`${scope.url}models`, {
      headers: { ...bearer(scope), Accept: 'application/json' },
      signal: AbortSignal.any([scope.signal, AbortSignal.timeout(modelListLimitMs)]),
      redirect: 'error',
    })
    if (response.status === 401 || response.status === 403) return null
    if (!response.ok) throw new Error('Quillmar inference is unavailable')
    const list: unknown = await response.json().catch(() => null)
    scope.signal.throwIfAborted()
    if (!isHostedModelList(list)) throw new Error('Quillmar inference model list is unavailable')
    return list.models
  }

  function startBridge(scope: Scope, model: string): Promise<InferenceBridge> {
    return createInferenceBridge({
      api: 'responses',
      model,
      async forward(body, signal) {
        if (scope.signal.aborted) return new Response(null, { status: 401 })
        return fetch(`${scope.url}responses`, {
          method: 'POST',
          headers: { ...bearer(scope), 'Content-Type': 'application/json', Accept: 'text/event-stream' },
          body: JSON.stringify({ ...body, store: false, stream: true }),
          redirect: 'error',
          signal: AbortSignal.any([signal, scope.signal]),
        })
      },
    })
  }

  async function bridgeOf(scope: Scope, model: string): Promise<{ endpoint: string; key: string }> {
    scope.signal.throwIfAborted()
    let bridge = bridges.get(model)
    if (!bridge) {
      const starting = startBridge(scope, model)
      bridge = starting
      bridges.set(model, starting)
      starting.catch(() => forget(model, starting))
    }
    const { endpoint, token } = await bridge
    scope.signal.throwIfAborted()
    return { endpoint, key: token }
  }

  function forget(model: string, bridge: Promise<InferenceBridge>): boolean {
    return bridges.get(model) === bridge && bridges.delete(model)
  }

  /** Changes of one model follow each other; those of others need not wait. */
  function inTurn<T>({ scope }: Scope, model: string, step: () => Promise<T>): Promise<T> {
    const key = JSON.stringify([scope, model])
    const queue = queues.get(key) ?? createSerialQueue()
    queues.set(key, queue)
    return queue.run(step)
  }

  return {
    async status() {
      const scope = currentScope()
      if (!scope) return { state: 'signed-out' }
      const models = await readModels(scope)
      return models ? { state: 'ready', models } : { state: 'sign-in-expired' }
    },
    async connect(session, host, model) {
      const scope = currentScope(session)
      if (!scope) throw new Error('Sign in to use Quillmar inference')
      const models = await readModels(scope)
      if (!models) throw new Error('Sign in again to use Quillmar inference')
      const chosen = models.find(({ id }) => id === model)?.id
      if (chosen === undefined) throw new Error('Choose a Quillmar inference model')
      return inTurn(scope, chosen, async () => {
        const bridge = await bridgeOf(scope, chosen)
        return host.request('saveQuillmarInference', { ...bridge, model: chosen, scope: scope.scope })
      })
    },
    async restore(host) {
      const current = currentScope()
      if (!current) return
      const { scope, signal } = current
      const isOurs = (one: { readonly scope: string }) => one.scope === scope
      for (const { id, model } of (await host.request('quillmarInferenceConnections')).filter(isOurs)) {
        if (signal.aborted) return
        await inTurn(current, model, async () => {
          const connections = await host.request('quillmarInferenceConnections')
          if (!connections.some((connection) => connection.id === id)) return
          await host.request('unlockQuillmarInference', { ...(await bridgeOf(current, model)), id, scope })
        })
      }
    },
    async disconnect(host, id, remove) {
      const current = currentScope()
      const find = async () =>
        (await host.request('quillmarInferenceConnections')).find(
          (connection) => connection.id === id && connection.scope === current?.scope,
        )
      const connection = current ? await find() : undefined
      if (!current || !connection) return remove()
      const { model } = connection
      return inTurn(current, model, async () => {
        if (!(await find())) return remove()
        const bridge = current.signal.aborted ? undefined : bridges.get(model)
        const close = async () => {
          if (bridge && forget(model, bridge)) await (await bridge).close()
        }
        try {
          const answer = await remove()
          await close()
          return answer
        } catch (error) {
          // Refused, so the connection stands and goes on.
          if (!(error instanceof LocalHostError)) await close()
          throw error
        }
      })
    },
    async revoke() {
      epoch.abort(new Error('Sign in to use Quillmar inference'))
      epoch = new AbortController()
      const open = [...bridges.values()]
      bridges.clear()
      const started = (await Promise.allSettled(open)).flatMap((one) => (one.status === 'fulfilled' ? [one.value] : []))
      await Promise.allSettled(started.map((bridge) => bridge.close()))
      return started.map(({ token }) => token)
    },
  }
}
