import { expect, test } from 'vitest'
import { buildArguments, isAllowed, type RelayPlace } from './command.ts'
import { createRelayCommandStore } from './command-store.ts'

const rename = (given: object) => ({ name: 'agent.rename', arguments: { ...given } })

test.each<[string, boolean, { name: string; arguments: Record<string, unknown> }, RelayPlace]>([
  ['the own participant', true, rename({ expected_version: 0, source_operation_id: 'op_1' }), ['native', 'op_1']],
  ['another participant', false, rename({ expected_version: 0, source_operation_id: 'op_2' }), ['native', 'op_1']],
  [
    'more than was agreed',
    false,
    rename({ expected_version: 0, source_operation_id: 'op_1', x: 1 }),
    ['native', 'op_1'],
  ],
  ['another channel', false, { name: 'channel.join', arguments: { channel: 'b' } }, ['channel', 'a']],
  ['a channel', true, { name: 'channel.join', arguments: { channel: 'a' } }, ['channel', 'a']],
  ['a command without a form', false, { name: 'channel.burn', arguments: { channel: 'a' } }, ['channel', 'a']],
])('whether %s may be changed', (_, expected, action, place) => {
  expect(isAllowed(action, place)).toBe(expected)
})

test('arguments come from what is typed', () => {
  const group = { name: 'message.dm.send_group', arguments: {} }
  expect(buildArguments({ action: group, values: { participants: 'a, b\nc,', text: 'Hello' } })).toEqual({
    participants: ['a', 'b', 'c'],
    text: 'Hello',
  })
  expect(() => buildArguments({ action: group, values: {} })).toThrow('Enter participant names.')
  const topic = { name: 'channel.set_topic', arguments: { channel: 'a' } }
  expect(buildArguments({ action: topic, values: {} })).toEqual({ channel: 'a', topic: '' })
})

test('a sent command that was changed on its way through the storage is kept, and not sent', () => {
  const items = new Map<string, string>()
  const storage = {
    getItem: (name: string) => items.get(name) ?? null,
    setItem: (name: string, text: string) => void items.set(name, text),
    removeItem: (name: string) => void items.delete(name),
  }
  const owner = { organizationId: 'org_1', agentId: 'agent_1', requesterId: 'user_1', scope: 's' }
  const store = createRelayCommandStore(storage, owner, ['channels', ''])
  const create = { name: 'channel.create', arguments: {} }
  store.save(store.prepare(create, { name: 'releases' }, 'key_1'))
  expect(store.read()?.intent?.arguments).toEqual({ name: 'releases', topic: '' })
  const [[name, text]] = [...items] as [[string, string]]
  items.set(name, text.replace('"name":"releases","topic"', '"name":"releasez","topic"'))
  expect(() => store.read()).toThrow('could not be restored')
  expect(items.size).toBe(1)

  items.set(name, text)
  store.retain()
  expect([store.read(), store.retained().length]).toEqual([null, 1])
  store.updateRetained({ ...store.retained()[0]!, receipt: { id: 'agent_relay_operation_1', state: 'uncertain' } })
  expect(store.retained()[0]!.receipt?.state).toBe('uncertain')
})
