import { expect, test } from 'vitest'
import { type MessageRecord, relayMessageDraftStore } from './message-draft.ts'
import { runRelayOperation } from './run-operation.ts'

const owner = { organizationId: 'org_1', agentId: 'agent_a', requesterId: 'user_1', scope: 'scope_1' }

function createStorage() {
  const items = new Map<string, string>()
  return {
    items,
    getItem: (key: string) => items.get(key) ?? null,
    setItem: (key: string, value: string) => void items.set(key, value),
    removeItem: (key: string) => void items.delete(key),
  }
}

test.each(['', 'a'.repeat(201), { name: 'message.delete', target: 'x' }, { name: 'constructor', target: 'x' }])(
  'nothing can be sent to %j',
  (destination) => {
    expect(() => relayMessageDraftStore(createStorage(), owner, destination)).toThrow('Choose a Relay destination.')
  },
)

test('what is stored is restored only when it belongs together, and is never thrown away', () => {
  const storage = createStorage()
  const store = relayMessageDraftStore(storage, owner, 'booking-fix')
  const sent = store.prepare('Which deck?', 'key_1', 'steer')
  store.save(sent)
  expect(store.read()).toEqual(sent)

  const damaged: unknown[] = [
    { ...sent, text: 'Another text' },
    { ...sent, intent: { ...sent.intent, requester_id: 'user_2' } },
    { ...sent, intent: { ...sent.intent, arguments: { ...sent.intent.arguments, extra: '1' } } },
    { text: 'Which deck?', intent: null, receipt: { id: 'agent_relay_operation_1', state: 'pending' } },
    { ...sent, receipt: { id: '../1', state: 'pending' } },
  ]
  for (const record of damaged) {
    expect(() => store.save(record as MessageRecord)).toThrow('Keep it for recovery')
    const [key] = storage.items.keys()
    storage.setItem(key!, JSON.stringify(record))
    expect(() => store.read()).toThrow('Keep it for recovery')
    expect(storage.items.get(key!)).toBe(JSON.stringify(record))
  }

  const reply = relayMessageDraftStore(storage, owner, { name: 'message.reply', target: 'message_1' })
  expect(() => reply.prepare('Now', 'key_2', 'steer')).toThrow()
  expect(() => reply.prepare('é'.repeat(40_000), 'key_2')).toThrow('too long')
})

test('an unconfirmed message that was put aside is checked under its own key, and goes once it is confirmed', async () => {
  const store = relayMessageDraftStore(createStorage(), owner, 'booking-fix')
  store.save(store.prepare('First', 'key_1'))
  store.keep()
  expect(store.read().text).toBe('')
  store.save(store.prepare('Second', 'key_2'))

  const bodies: object[] = []
  const operations = {
    create: async ({ body }: { body: object }) => (
      bodies.push(body),
      { id: 'agent_relay_operation_1', state: 'running' }
    ),
    read: async () => ({ id: 'agent_relay_operation_1', state: 'completed' }),
  }
  const check = () =>
    runRelayOperation(store.kept()[0]!, operations as never, store.updateKept, new AbortController().signal)
  await check()
  expect(store.kept()).toMatchObject([{ text: 'First', receipt: { state: 'running' } }])
  await check()
  expect(bodies).toMatchObject([{ key: 'key_1' }])
  expect(store.kept()).toEqual([])
  expect(store.read().text).toBe('Second')
})
