import { expect, test } from 'vitest'
import { createBrowserEgressRoutes } from './routes.ts'

test('a route that was wanted in vain is not taken for one that is wanted', async () => {
  const identity = { organizationId: 'org_tern', generation: 1 }
  const told: object[] = []
  const routes = createBrowserEgressRoutes({
    identity: () => identity,
    lease: () => Promise.reject(new Error('Browser routing is unavailable. Refresh and try again.')),
    changed: (_, state) => told.push(state),
    connect: () => expect.unreachable(),
  })
  const request = { ...identity, agentId: 'agent_juniper' }
  await expect(routes.set(request, true)).rejects.toThrow('Browser routing is unavailable')
  expect(told).toEqual([{ enabled: true, connected: false }])
  expect(routes.status(request)).toBeNull()
})
