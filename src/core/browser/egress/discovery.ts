import type { EgressRouteRequest } from '#bridge/agent-browsers.ts'
import { isObject } from '#shared/checks.ts'
import { agentIdPattern } from '#shared/id-patterns.ts'
import { readAllPages } from '#shared/read-all-pages.ts'
import { createSlots } from '#shared/slots.ts'
import type { ServiceClient } from '../../service/service-client.ts'
import type { ReadCredentials } from '../../service/credentials.ts'
import type { BrowserEgressRoutes } from './routes.ts'

export interface DiscoveryOptions {
  readonly client: ServiceClient
  readonly credentials: ReadCredentials
  generation(): number
  readonly routes: Pick<BrowserEgressRoutes, 'status'>
}

/** Finds the agents whose web traffic this computer should carry. */
export type DiscoverEgress = (signal: AbortSignal) => Promise<readonly EgressRouteRequest[]>

const answerTimeoutMs = 10_000
const pageSize = 100
const askedAtOnce = 4

export function createEgressDiscovery(options: DiscoveryOptions): DiscoverEgress {
  const { client, credentials, generation, routes } = options

  return async (stopped) => {
    const session = credentials()
    if (!session?.organizationId) return []
    const identity = { organizationId: session.organizationId, generation: generation() }
    const signal = AbortSignal.any([stopped, session.signal])

    function assertCurrent(): void {
      if (signal.aborted) throw new Error('Desktop sign-in changed')
    }
    const read = async (path: string, params = {}, query = {}): Promise<unknown> => {
      assertCurrent()
      const limited = AbortSignal.any([signal, AbortSignal.timeout(answerTimeoutMs)])
      const { data } = await client<unknown>({ method: 'GET', path, params, query, session, signal: limited })
      assertCurrent()
      return data
    }

    async function isCandidate(request: EgressRouteRequest): Promise<boolean> {
      if (routes.status(request)?.connected) return true
      const computer = await read('/agents/{agentId}/orlet/computer', request).catch(() => null)
      assertCurrent()
      if (!isObject(computer) || computer.state !== 'ready') return false
      return isObject(computer.browser_egress) && computer.browser_egress.enabled === true
    }

    const withSlot = createSlots(askedAtOnce)
    return readAllPages('Browser routing', async (cursor) => {
      const page = await read('/agents/browser_egress/candidates', {}, { limit: pageSize, cursor })
      if (!isObject(page)) throw new Error('Automatic browser routing is unavailable')
      const requests = (Array.isArray(page.agents) ? page.agents : [])
        .map((agent: unknown) => (isObject(agent) ? agent.id : null))
        .filter((id) => typeof id === 'string' && agentIdPattern.test(id))
        .map((agentId) => ({ ...identity, agentId: agentId as string }))
      const isWanted = await Promise.all(requests.map((request) => withSlot(() => isCandidate(request))))
      const next = isObject(page.pagination) ? page.pagination.next : null
      return {
        items: requests.filter((_, place) => isWanted[place]),
        next: typeof next === 'string' ? next : null,
      }
    })
  }
}
