import type { SessionSnapshot } from '#bridge/records.ts'
import { expect, test } from 'vitest'
import { buildHouse, call, eventually } from './support/house.ts'

test('an agent’s web traffic goes through this computer until the person ends it, also after a crash', async () => {
  const house = await buildHouse()
  const { browserEgress, faults } = house.service
  // None has to run for it.
  faults.set({ records: [{ on: 'GET /computer', member: 'state', value: 'ready' }] })
  const agentId = 'agent_juniper'
  /** Where the route leads is judged here, so that this answer comes through it. */
  const reach = () => browserEgress.connect(agentId, '127.0.0.1', 80).catch((error: Error) => error.message)

  const application = await house.start()
  await call(application, 'signIn')
  const request = async () => {
    const status = (await call(application, 'status')) as Extract<SessionSnapshot, { state: 'signed_in' }>
    return { organizationId: status.organizationId!, agentId, generation: status.navigationGeneration }
  }
  expect(await reach()).toBe('No computer takes part.')
  expect(await call(application, 'browserEgress.status', await request())).toBeNull()
  expect(await call(application, 'browserEgress.set', await request(), true)).toEqual({
    enabled: true,
    connected: true,
  })
  expect(await reach()).toBe('blocked')

  await application.kill()
  await eventually(async () => expect(await reach()).toBe('No computer takes part.'))
  const again = await house.start()
  await eventually(async () => expect(await reach()).toBe('blocked'))
  await call(again, 'signOut')
  await eventually(async () => expect(await reach()).toBe('No computer takes part.'))
})
