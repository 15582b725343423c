import type { CoreServices, Neighbour } from '../../neighbours.ts'
import { createEgressDiscovery } from './discovery.ts'
import { createEgressLease } from './lease.ts'
import { createBrowserEgressPoller } from './poller.ts'
import { openBrowserEgressRoute } from './route.ts'
import { createBrowserEgressRoutes } from './routes.ts'

/** Agents' web traffic through this computer's network. */
export function composeBrowserEgress(core: CoreServices): Neighbour {
  const { origin, client, openSocket, credentials, generation, tellPage } = core
  const protocol = origin.startsWith('http:') ? 'ws:' : 'wss:'
  const routes = createBrowserEgressRoutes({
    identity() {
      const organizationId = credentials()?.organizationId
      return organizationId ? { organizationId, generation: generation() } : null
    },
    lease: createEgressLease(client, credentials),
    changed: (request, state) => tellPage('browserEgress.subscribe', { ...request, ...state }),
    connect: (address, { changed }) => openBrowserEgressRoute(address, { openSocket, changed, protocol }),
  })
  const poller = createBrowserEgressPoller({
    routes,
    discover: createEgressDiscovery({ client, credentials, generation, routes }),
  })
  function stopEgress(): void {
    poller.stop()
    routes.close()
  }
  return {
    handlers: {
      'browserEgress.status': (_, request) => routes.status(request),
      'browserEgress.set': (_, request, enabled) => routes.set(request, enabled),
    },
    sessionSteps: { stopEgress, startEgress: poller.start },
    resumed: poller.start,
    beforeQuit: async () => stopEgress(),
  }
}
