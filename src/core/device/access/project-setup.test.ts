import { expect, test } from 'vitest'
import { createProjectSetupModel } from './project-setup.ts'
import type { TrustedAgentChoice } from './trusted-agents.ts'

const agent = (place: number): TrustedAgentChoice => ({
  principalId: 'usr_1',
  agentId: `agt_${place}`,
  grantId: `device_grant_${place}`,
  revision: 1,
  agentName: `Agent ${place}`,
  principalName: 'Ada',
})

test('only a sound choice of folders replaces the one before', async () => {
  const answers: (readonly string[] | null)[] = [
    ['/a', '/b', '/a'],
    null,
    ['/c', '/d', '/e', '/f', '/c'],
    ['relative'],
    [`/${'é'.repeat(600)}`],
    [],
  ]
  const model = createProjectSetupModel(new AbortController().signal, async () => answers.shift()!)
  const refused = 'Choose between one and four project folders.'
  for (const error of [null, null, refused, refused, refused, refused]) {
    expect(await model.choose()).toMatchObject({ roots: ['/a', '/b'], error, choosing: false })
  }
  expect(() => model.confirm()).toThrow('Choose projects before allowing requests')
})

test('fifty permissions can be remembered, in the order in which agents were chosen', async () => {
  const stop = new AbortController()
  const choosing = Promise.withResolvers<readonly string[]>()
  const choices = Array.from({ length: 26 }, (_, place) => agent(place))
  const model = createProjectSetupModel(stop.signal, () => choosing.promise, choices)
  const chosen = model.choose()
  expect(() => model.trust('device_grant_1', true)).toThrow('Agent permission is unavailable')
  choosing.resolve(['/a', '/b'])
  await chosen

  for (const { grantId } of choices.toReversed()) model.trust(grantId, true)
  expect(() => model.confirm()).toThrow('Choose fewer trusted agents or projects')
  model.trust('device_grant_25', false)
  expect(model.confirm()).toEqual({ roots: ['/a', '/b'], trustedAgents: choices.slice(0, 25).toReversed() })
  expect(() => model.trust('device_grant_none', true)).toThrow('Agent permission is unavailable')

  stop.abort(new Error('Signed out'))
  await expect(model.choose()).rejects.toThrow('Signed out')
})
