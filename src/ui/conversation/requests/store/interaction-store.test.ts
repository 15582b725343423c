import { expect, test } from 'vitest'
import { TavApiError } from '#shared/api-error.ts'
import { createTestClock } from '#ui/state/delivery/test-clock.ts'
import { createInteractionStore } from './interaction-store.ts'
import type { RequestsApi } from './requests-api.ts'
import { interactionStorage, readSavedInteractionOperations } from './saved-operations.ts'
import type { SavedInteractionOperation } from './types.ts'

const selection = { organizationId: 'org_1', agentId: 'agent_1', conversationId: 'main' }
const option = (value: string) => ({ value, label: value.toUpperCase() })
const choice = { multiple: false, submit_label: 'Go', options: [option('a'), option('b')] }

const record = (id: string, more: object = {}) => ({
  id,
  conversation_id: 'main',
  schema_version: 1,
  kind: 'choice',
  revision: 1,
  status: 'awaiting_input',
  payload: { title: 'Which one?', description: '', choice },
  expires_at: 'later',
  capabilities: { can_respond: true, can_cancel: false },
  response: null,
  delivery: { status: 'none' },
  ...more,
})
const answered = (id: string, choices: string[]) =>
  record(id, {
    revision: 2,
    status: 'completed',
    response: { receipt_id: 'r', actor_id: 'u', accepted_at: 'now', answer: { confirmed: true, choices } },
    delivery: { status: 'accepted' },
  })

const refusal = (status: number, body?: object) => new TavApiError(`Refused ${status}`, { status, body: body ?? null })
const settle = async () => {
  for (let turn = 0; turn < 30; turn++) await Promise.resolve()
}

/** A disk that can be full. */
function createDisk() {
  const texts = new Map<string, string>()
  const disk = {
    isFull: false,
    texts,
    getItem: (key: string) => texts.get(key) ?? null,
    removeItem: (key: string) => void texts.delete(key),
    setItem(key: string, text: string) {
      if (disk.isFull) throw new Error('Quota exceeded')
      texts.set(key, text)
    },
  }
  return disk
}

function start(disk = createDisk()) {
  const clock = createTestClock()
  const service = {
    records: new Map<string, object>([['q', record('q')]]),
    /** What the next reads meet. */
    readFailure: null as Error | null,
    sent: [] as SavedInteractionOperation[],
    /** What comes of an answer. */
    send: (): object => answered('q', ['b']),
    reads: [] as (readonly string[])[],
    lineIsBack: () => {},
  }
  const api: RequestsApi = {
    batch: async (ids = []) => {
      service.reads.push(ids)
      if (service.readFailure) throw service.readFailure
      return ids.flatMap((id) => service.records.get(id) ?? [])
    },
    read: async (id) => {
      service.reads.push([id])
      const found = service.records.get(id)
      if (!found) throw refusal(404)
      return found
    },
    send: async (_, operation) => {
      service.sent.push(operation)
      return service.send()
    },
    connect: () => Promise.reject(new Error('unused')),
    onLineBack(listener) {
      service.lineIsBack = listener
      return () => {}
    },
  }
  const persistence = interactionStorage(() => disk as unknown as Storage, 'key', selection)
  let keys = 0
  const store = createInteractionStore(api, selection, { clock, persistence, randomKey: () => `key-${++keys}` })
  store.resume()
  return { clock, disk, service, store, entry: (id = 'q') => store.getSnapshot().entries.get(id)! }
}

const pick = (value: string) => ({ operation: 'respond', confirmed: true, choices: [value] }) as const
const fail = (error: Error) => () => {
  throw error
}

test('an answer without a reply is kept, and sent again with its key after a new start', async () => {
  const first = start()
  first.store.track(['q'])
  await settle()
  first.service.send = fail(new Error('The line was cut'))
  await first.store.decide('q', pick('b'))
  expect(first.entry()).toMatchObject({ uncertain: true, pending: false, answer: { choices: ['b'] } })

  const second = start(first.disk)
  second.store.track(['q'])
  await settle()
  expect(second.entry()).toMatchObject({ uncertain: true, answer: { choices: ['b'] } })
  await second.store.decide('q', pick('a'))
  await second.store.retry('q')
  expect(second.service.sent).toEqual(first.service.sent)
  expect(second.entry()).toMatchObject({ uncertain: false, interaction: { status: 'completed' } })
  expect(second.disk.texts.size).toBe(0)
})

test('without room on the disk nothing is sent, and the person can answer again', async () => {
  const { store, service, disk, entry } = start()
  store.track(['q'])
  await settle()
  disk.isFull = true
  await store.decide('q', pick('b'))
  expect(service.sent).toEqual([])
  expect(entry()).toMatchObject({ uncertain: false, isStale: false, error: expect.stringMatching(/^Nothing was sent/) })
  disk.isFull = false
  await store.decide('q', pick('b'))
  expect(entry()).toMatchObject({ error: null, interaction: { status: 'completed' } })
})

test('says that an answer did not arrive when the request has gone on without it', async () => {
  const { store, service, clock, entry } = start()
  store.track(['q'])
  await settle()
  service.send = fail(new Error('The line was cut'))
  await store.decide('q', pick('b'))
  service.records.set('q', record('q', { revision: 3 }))
  clock.advance(3000)
  await settle()
  const told = { uncertain: false, error: expect.stringMatching(/did not arrive/), answer: { choices: ['b'] } }
  expect(entry()).toMatchObject(told)
  clock.advance(3000)
  await settle()
  expect(entry()).toMatchObject(told)
  store.dismissError('q')
  expect(entry().error).toBeNull()
})

test.each([
  ['403', refusal(403), { error: 'Refused 403' }],
  ['409', refusal(409, { interaction: record('q', { revision: 4 }) }), { interaction: { revision: 4 } }],
  ['422', refusal(422, { field_errors: { name: ['is short'] } }), { fieldErrors: { name: ['is short'] }, error: null }],
])('a refusal with %s keeps the request, and the next answer has a new key', async (_, error, expected) => {
  const { store, service, entry } = start()
  store.track(['q'])
  await settle()
  service.send = fail(error)
  await store.decide('q', pick('b'))
  await settle()
  expect(entry()).toMatchObject({ uncertain: false, isStale: false, ...expected })
  expect(entry().interaction).not.toBeNull()
  await store.decide('q', pick('b'))
  expect(service.sent.map(({ key }) => key)).toEqual(['key-1', 'key-2'])
})

test('reads that fail or bring nothing new change nothing on the screen, and come less often', async () => {
  const { store, service, clock } = start()
  store.track(['q'])
  await settle()
  const before = store.getSnapshot()
  clock.advance(3000)
  await settle()
  service.readFailure = refusal(503)
  for (const delay of [3000, 6000, 12_000, 24_000, 48_000, 60_000]) {
    expect(clock.waits.at(-1)).toBe(delay)
    clock.advance(delay)
    await settle()
  }
  expect(store.getSnapshot()).toBe(before)

  const count = service.reads.length
  clock.advance(3000)
  expect(service.reads).toHaveLength(count)
  service.lineIsBack()
  expect(service.reads).toHaveLength(count + 1)
})

test('one request that is gone hides no other', async () => {
  const { store, service, entry } = start()
  service.readFailure = refusal(404)
  store.track(['q', 'gone'])
  await settle()
  expect(entry()).toMatchObject({ interaction: { id: 'q' }, error: null })
  expect(entry('gone')).toMatchObject({ interaction: null, error: 'Refused 404' })
})

const saved = (answer: object, more: object = {}) => ({
  version: 1,
  selection,
  operations: {
    q: { operation: 'respond', key: 'k', body: { conversation_id: 'main', expected_revision: 1, answer }, ...more },
  },
})

test.each([
  ['a choice', saved({ confirmed: true, choices: ['a'] }), 1],
  ['an action without picks', saved({ confirmed: true, action: 'go', choices: [] }), 1],
  ['a form', saved({ confirmed: true, action: 'go', choices: [], values: { a: 1 } }), 1],
  ['another conversation', { ...saved({ confirmed: true }), selection: { ...selection, conversationId: 'x' } }, 0],
  ['a key that is too long', saved({ confirmed: true }, { key: 'k'.repeat(129) }), 0],
  ['an action of a refusal', saved({ confirmed: false, action: 'go', choices: [] }), 0],
  ['a pick of a refusal', saved({ confirmed: false, choices: ['a'] }), 0],
  ['an unknown member', saved({ confirmed: true, other: 1 }), 0],
])('reads %s from the disk only if it can be sent', (_, document, count) => {
  expect(readSavedInteractionOperations(document, selection).size).toBe(count)
})
