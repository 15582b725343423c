import { connect } from 'node:net'
import { onTestFinished } from 'vitest'
import { dialPublicDestination } from '#core/browser/egress/dial.ts'
import { createEgressLease } from '#core/browser/egress/lease.ts'
import { openBrowserEgressRoute } from '#core/browser/egress/route.ts'
import { createBrowserEgressRoutes } from '#core/browser/egress/routes.ts'
import { createHttpClient } from '#core/service/http-client.ts'
import { createServiceClient } from '#core/service/service-client.ts'
import { createSocketOpener } from '#core/service/service-socket.ts'
import { createStandInService } from '../create-service.ts'
import { signIn } from './sign-in.ts'

export const agentId = 'agent_moss'
const organizationId = 'org_tern'
const generation = 1

/** An agent's web traffic through a person's computer, for whom every site of the internet is the one at `sitePort`. */
export async function buildEgressHouse(sitePort: number) {
  const cloud = createStandInService()
  const { origin, close } = await cloud.listen()
  const { signal } = new AbortController()
  const session = { token: await signIn(cloud, origin), userId: 'usr_ada', organizationId, signal }
  const credentials = () => session
  const client = createServiceClient(origin, createHttpClient().fetch)
  const openSocket = createSocketOpener(async () => null)
  const routes = createBrowserEgressRoutes({
    identity: () => ({ organizationId, generation }),
    lease: createEgressLease(client, credentials),
    changed: () => undefined,
    connect: (address, { changed }) =>
      openBrowserEgressRoute(address, {
        ...{ openSocket, changed, protocol: 'ws:' },
        dial: (host, port, { signal }) =>
          dialPublicDestination(host, port, {
            signal,
            resolve: async () => [{ address: '93.184.215.14', family: 4 }],
            dial: (options) => connect({ ...options, host: '127.0.0.1', port: sitePort, lookup: undefined }),
          }),
      }),
  })
  onTestFinished(async () => {
    routes.close()
    await close()
  })
  const request = { organizationId, agentId, generation }
  return {
    ...{ cloud, client, credentials, routes, request },
    open: (host = 'site.example', port = 80) => cloud.browserEgress.connect(agentId, host, port),
  }
}
