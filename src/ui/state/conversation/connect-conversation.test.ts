import type { ConversationSubscription, StreamFrame } from '#bridge/records.ts'
import { TavApiError } from '#shared/api-error.ts'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { createTestClock } from '../delivery/test-clock.ts'
import { createConversationClient } from './client.ts'
import { connectConversationStream } from './connect-conversation.ts'
import type { ConversationRecord } from './types.ts'

const conversation_id = 'main'
const record: ConversationRecord = {
  conversation_id,
  messages: [{ id: 'a', role: 'assistant', text: 'Hello' }],
  can_send: true,
  has_active_run: false,
}

const settle = async (): Promise<void> => {
  for (let turn = 0; turn < 10; turn++) await Promise.resolve()
}

/** A conversation on a stream whose frames the test writes. */
function connect(random = 1) {
  const clock = createTestClock(random)
  const client = createConversationClient(record, { runtime: clock })
  const listeners = new Set<(frame: StreamFrame) => void>()
  const opened: ConversationSubscription[] = []
  const closed: string[] = []
  const log: string[] = []
  const saved: ConversationRecord[] = []
  let access: Error | null = null
  const stop = connectConversationStream({
    bridge: {
      startStream: (subscription) => Promise.resolve(void opened.push(subscription)),
      stopStream: (id) => Promise.resolve(void closed.push(id)),
      onStream(listener) {
        listeners.add(listener)
        return () => void listeners.delete(listener)
      },
    },
    organizationId: 'org_1',
    agentId: 'agent_1',
    client,
    data: { saveConversation: (_agentId, latest) => Promise.resolve(void saved.push(latest)) },
    current: () => true,
    live: (isLive) => void log.push(isLive ? 'live' : 'lost'),
    probeAccess: () => (access ? Promise.reject(access) : Promise.resolve()),
    async catchUp() {
      log.push('read')
      if (access) throw access
      client.snapshot(record)
    },
    revoked: (message) => void log.push(message),
    failed: (error) => void log.push(String(error)),
    runtime: clock,
  })!
  const send = (type: string, data?: object): void => {
    const frame = { id: opened.at(-1)!.id, type, ...(data && { data: JSON.stringify({ conversation_id, ...data }) }) }
    for (const listener of listeners) listener(frame)
  }
  return {
    clock,
    client,
    log,
    saved,
    opened,
    closed,
    send,
    stop,
    listeners,
    deny: (status: number, body: object = {}) => (access = new TavApiError('Denied', { status, body })),
  }
}

const activity = {
  run_id: 'r',
  tool_call_id: 't',
  seq: 0,
  device_id: 'device_registration_1',
  device_name: 'Laptop',
  provider: 'codex',
  status: 'running',
  text: '',
  truncated: false,
}

describe('the stream of a conversation', () => {
  test('is live from its snapshot on, and saves all but text', async () => {
    const { send, log, saved, client } = connect()
    send('heartbeat', {})
    expect(log).toEqual([])
    send('snapshot', record)
    send('delta', { run_id: 'r', seq: 1, delta_text: 'Hi' })
    send('heartbeat', {})
    expect(log).toEqual(['live', 'live', 'live'])
    send('message', { message: { id: 'b', role: 'assistant', text: 'Hi' }, run_id: 'r' })
    await settle()
    expect(saved.map(({ messages }) => messages.length)).toEqual([1, 2])
    expect(client.getSnapshot().messages).toHaveLength(2)
  })

  test.each([
    { random: 0, waits: [500, 1000, 2000, 4000, 8000, 15_000] },
    { random: 1, waits: [1000, 2000, 4000, 8000, 16_000, 30_000] },
  ])('comes back with growing delays ($random)', async ({ random, waits }) => {
    const { clock, send, opened, closed } = connect(random)
    for (const wait of waits) {
      send('disconnected')
      expect(clock.waits.at(-1)).toBe(wait)
      clock.advance(wait)
      await settle()
    }
    expect(opened).toHaveLength(7)
    expect(new Set(closed).size).toBe(6)
  })

  test('is renewed at once, but only after a snapshot', () => {
    const { send, opened, clock } = connect()
    send('snapshot', record)
    send('renew', {})
    expect(opened).toHaveLength(2)
    send('renew', {})
    expect(opened).toHaveLength(2)
    expect(clock.waits.at(-1)).toBe(1000)
  })

  test('says when the service is being updated', async () => {
    const { client, clock, send, deny } = connect()
    send('snapshot', record)
    send('error', { message: 'Draining', code: 'unavailable', recovery_code: 'deploy_draining' })
    expect(client.getSnapshot()).toMatchObject({ connection: 'updating', error: null })
    deny(503, { code: 'gateway_failed' })
    clock.advance(1000)
    await settle()
    expect(clock.waits.at(-1)).toBe(2000)
  })

  test('ends when access is lost', async () => {
    const { clock, send, deny, log, client } = connect()
    send('disconnected')
    deny(404)
    clock.advance(1000)
    await settle()
    expect(log).toEqual(['lost', 'lost', 'Agent access is no longer authorized.'])
    expect(client.getSnapshot().canSend).toBe(false)
  })

  test.each<{ name: string; kind: string; data: object; isUnreadable: boolean }>([
    { name: 'a message without text', kind: 'message', data: { message: { id: 'b' } }, isUnreadable: true },
    {
      name: 'a page address of another kind',
      kind: 'browser',
      data: { id: 'b', url: 'ftp://a.b' },
      isUnreadable: true,
    },
    { name: 'an address with a login', kind: 'browser', data: { id: 'b', url: 'https://a:b@c.d' }, isUnreadable: true },
    {
      name: 'too many activities',
      kind: 'snapshot',
      data: { ...record, device_activities: Array.from({ length: 17 }, () => activity) },
      isUnreadable: false,
    },
    {
      name: 'an activity without a device',
      kind: 'device',
      data: { activity: { ...activity, device_id: 'x' } },
      isUnreadable: true,
    },
    {
      name: 'images that are no list',
      kind: 'snapshot',
      data: { ...record, image_generations: 1 },
      isUnreadable: false,
    },
    {
      name: 'an image of no run',
      kind: 'image_generation',
      data: { run_id: '', tool_call_id: 't', generating: true },
      isUnreadable: false,
    },
  ])('goes on after $name', async ({ kind, data, isUnreadable }) => {
    const warn = vi.spyOn(console, 'warn').mockReturnValue()
    onTestFinished(() => warn.mockRestore())
    const { client, send, closed, clock, log } = connect()
    send(kind, data)
    send(kind, data)
    clock.advance(0)
    await settle()
    expect(warn).toHaveBeenCalledTimes(isUnreadable ? 2 : 0)
    expect(log.filter((entry) => entry === 'read')).toHaveLength(isUnreadable ? 1 : 0)
    send('message', { message: { id: 'later', role: 'assistant', text: 'Still here' } })
    expect(client.getSnapshot()).toMatchObject({ error: null, messages: [{ id: 'a' }, { id: 'later' }] })
    expect(closed).toEqual([])
  })

  test('is not read for each event of a service that sends nothing readable', async () => {
    const warn = vi.spyOn(console, 'warn').mockReturnValue()
    onTestFinished(() => warn.mockRestore())
    const { send, clock, log, deny } = connect()
    for (let second = 0; second < 60; second++) {
      send('message', {})
      clock.advance(1000)
      await settle()
    }
    expect(log.filter((entry) => entry === 'read').length).toBeLessThan(8)
    deny(403)
    clock.advance(30_000)
    await settle()
    expect(log.at(-1)).toBe('Agent access is no longer authorized.')
  })

  test('leaves nothing open', () => {
    const { send, stop, listeners, closed, client, clock } = connect()
    send('disconnected')
    stop()
    expect([listeners.size, closed.length]).toEqual([0, 1])
    const before = client.getSnapshot()
    clock.advance(60_000)
    expect(client.getSnapshot()).toBe(before)
  })
})
