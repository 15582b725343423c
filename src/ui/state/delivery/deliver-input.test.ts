import { BrannekDeliveryStopped, TavApiError } from '#shared/api-error.ts'
import { describe, expect, test, vi } from 'vitest'
import { createTestClock } from './test-clock.ts'
import { deliverInput, type DeliveryOptions } from './deliver-input.ts'
import { clientTime, preparePendingInput, sendInput } from './pending-input.ts'
import { isInputRefused } from './refusal.ts'
import type { DeliveryApi, PendingInput } from './types.ts'

const input: PendingInput = {
  organizationId: 'org_1',
  agentId: 'agent_1',
  conversationId: 'main',
  key: 'key_1',
  text: 'Hello',
}

const refusal = (status: number, body: object = {}): Error => new TavApiError(`Refused ${status}`, { status, body })
const cut = (): Error => Object.assign(new Error('fetch failed'), { kind: 'network' })
const receipt = (delivery_status: string, run_id = 'run_1') => ({
  conversation_id: 'main',
  status: 'accepted',
  run_id,
  delivery_status,
})
const delivered = receipt('delivered')

/** The service, one answer for each call. */
function script(answers: readonly unknown[], canCheck = true) {
  const calls: string[] = []
  const answer = (call: string, key: string): Promise<unknown> => {
    calls.push(call)
    expect(key).toBe(input.key)
    const next = answers[calls.length - 1]
    return next instanceof Error ? Promise.reject(next) : Promise.resolve(next)
  }
  const api: DeliveryApi = {
    send: ({ key }) => answer('send', key),
    ...(canCheck && { delivery: ({ key }) => answer('check', key) }),
  }
  return { api, calls }
}

async function run(api: DeliveryApi, options: DeliveryOptions = {}) {
  const clock = createTestClock()
  let outcome: { receipt?: unknown; error?: unknown } | null = null
  const settle = (next: typeof outcome): void => void (outcome = next)
  deliverInput(api, input, { runtime: clock, ...options }).then(
    (result) => settle({ receipt: result }),
    (error: unknown) => settle({ error }),
  )
  for (let step = 0; step < 200 && !outcome; step++) {
    await Promise.resolve()
    if (step % 10 === 9) clock.advance(10_000)
  }
  return { ...(outcome as { receipt?: unknown; error?: unknown } | null), waits: clock.waits }
}

describe('a durable delivery', () => {
  test.each<{ name: string; answers: unknown[]; calls: string; recover?: boolean }>([
    { name: 'arrives at once', answers: [delivered], calls: 'send' },
    { name: 'was accepted before the line was cut', answers: [cut(), delivered], calls: 'send check' },
    { name: 'was cut before it arrived', answers: [cut(), refusal(404), delivered], calls: 'send check send' },
    { name: 'meets a service that restarts', answers: [refusal(503), cut(), delivered], calls: 'send check check' },
    { name: 'has to wait', answers: [receipt('waiting'), receipt('waiting'), delivered], calls: 'send check check' },
    { name: 'goes on after a reload', answers: [delivered], calls: 'check', recover: true },
    { name: 'was lost before a reload', answers: [refusal(404), delivered], calls: 'check send', recover: true },
    { name: 'cannot be asked for', answers: [refusal(400), delivered], calls: 'check send', recover: true },
  ])('$name', async ({ answers, calls, recover = false }) => {
    const service = script(answers)
    expect(await run(service.api, { recover })).toMatchObject({ receipt: delivered })
    expect(service.calls.join(' ')).toBe(calls)
  })

  const planRejection = refusal(409, { code: 'personal_plan_unavailable' })
  const fullQueue = refusal(429, { code: 'delivery_queue_full' })
  test.each<{ name: string; answers: unknown[]; isRefused: boolean; type?: unknown; retry?: boolean }>([
    { name: 'an invalid input', answers: [refusal(422)], isRefused: true },
    { name: 'an input found invalid on a retry', answers: [refusal(404), refusal(422)], isRefused: true, retry: true },
    { name: 'an input that is malformed', answers: [refusal(400)], isRefused: true },
    { name: 'an input that is too large on a retry', answers: [cut(), refusal(404), refusal(413)], isRefused: true },
    { name: 'an unreadable check', answers: [refusal(422)], isRefused: false, retry: true },
    { name: 'a full queue', answers: [fullQueue], isRefused: true },
    { name: 'a full queue on a retry', answers: [refusal(404), fullQueue], isRefused: false, retry: true },
    { name: 'a personal plan', answers: [planRejection], isRefused: true },
    { name: 'a plan after a lost request', answers: [cut(), refusal(404), planRejection], isRefused: true },
    { name: 'a plan on a retry', answers: [refusal(404), planRejection], isRefused: true, retry: true },
    {
      name: 'a key of another input',
      answers: [refusal(409, { code: 'input_key_conflict' })],
      isRefused: true,
      type: BrannekDeliveryStopped,
    },
    { name: 'a rejected receipt', answers: [receipt('rejected')], isRefused: true, type: BrannekDeliveryStopped },
    { name: 'another run', answers: [receipt('waiting'), receipt('delivered', 'run_2')], isRefused: false },
    { name: 'another conversation', answers: [{ ...delivered, conversation_id: 'else' }], isRefused: false },
  ])('fails for $name', async ({ answers, isRefused, type = Error, retry = false }) => {
    const { error } = await run(script(answers).api, { recover: retry && answers.length < 3 })
    expect(error).toBeInstanceOf(type)
    expect(isInputRefused(error, { retry })).toBe(isRefused)
  })

  test('waits longer each time', async () => {
    const { waits } = await run(script([...Array.from({ length: 7 }, () => receipt('waiting')), delivered]).api)
    expect(waits).toEqual([250, 1000, 2000, 4000, 8000, 10_000, 10_000])
  })

  test('goes on at once when the line is back, but not again and again', async () => {
    const listeners = new Set<() => void>()
    const clock = createTestClock()
    const { api, calls } = script([...Array.from({ length: 9 }, cut), refusal(404), delivered])
    const settled = deliverInput(
      {
        ...api,
        onLineBack(listener) {
          listeners.add(listener)
          return () => listeners.delete(listener)
        },
      },
      input,
      { runtime: clock },
    )
    const turn = () => new Promise((resolve) => setTimeout(resolve))
    const isBack = async () => {
      for (const listener of listeners) listener()
      await turn()
    }
    for (const [wait, tries] of [
      [0, 1],
      [250, 2],
      [1000, 3],
    ] as const) {
      clock.advance(wait)
      await turn()
      expect(calls).toHaveLength(tries)
    }
    await isBack()
    expect(calls).toHaveLength(4)
    // The line only seemed to be back.
    await isBack()
    expect(calls).toHaveLength(4)
    for (let step = 0; step < 10; step++) {
      clock.advance(10_000)
      await turn()
    }
    expect(await settled).toEqual(delivered)
    expect(clock.waits).toEqual([250, 1000, 2000, 250, 1000, 2000, 4000, 8000, 10_000, 250])
    expect(listeners.size).toBe(0)
  })

  test('asks at once when there is news, and soon again', async () => {
    const clock = createTestClock()
    const { api, calls } = script([...Array.from({ length: 4 }, () => receipt('waiting')), delivered])
    const listeners = new Set<() => void>()
    const onNews = (listener: () => void) => {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    }
    const end = deliverInput(api, input, { runtime: clock, onNews })
    for (const ms of [250, 1000]) {
      await vi.waitFor(() => expect(clock.waits.at(-1)).toBe(ms))
      clock.advance(ms)
    }
    await vi.waitFor(() => expect(clock.waits.at(-1)).toBe(2000))
    for (const tell of listeners) tell()
    await vi.waitFor(() => expect(clock.waits).toEqual([250, 1000, 2000, 250]))
    expect(calls).toHaveLength(4)
    clock.advance(250)
    expect(await end).toEqual(delivered)
    expect(listeners.size).toBe(0)
  })

  test('is an error when a held input cannot be followed', async () => {
    const { error } = await run(script([receipt('waiting')], false).api)
    expect(error).toEqual(new Error('Message delivery cannot be checked by this client.'))
  })

  test('finishes its admission when it is cancelled, but does not wait on', async () => {
    for (const [answer, expected] of [
      [delivered, { receipt: delivered }],
      [receipt('waiting'), { error: 'left' }],
    ] as const) {
      const controller = new AbortController()
      const api: DeliveryApi = {
        send({ signal }) {
          expect(signal).toBeUndefined()
          controller.abort('left')
          return Promise.resolve(answer)
        },
        delivery: () => Promise.reject(new Error('not asked for')),
      }
      expect(await run(api, { signal: controller.signal, finishAdmission: true })).toMatchObject(expected)
    }
  })
})

test('an input keeps its key and words until it is settled', () => {
  const { key: _, ...composer } = input
  const prepare = (held: PendingInput | null, change: Partial<PendingInput> = {}, maySend = true) =>
    preparePendingInput(held, { ...composer, ...change }, maySend, () => 'new')
  expect(prepare(input, { text: 'Changed' })).toBe(input)
  expect(() => prepare(input, { conversationId: 'thread' })).toThrow('This pending message belongs to another agent')
  expect(() => prepare(null, { text: ' \n' })).toThrow('Write a message first.')
  expect(() => prepare(null, {}, false)).toThrow('Messaging is unavailable')
  expect(prepare(null)).toEqual({ ...composer, key: 'new' })
})

test('a send carries only what has a value', async () => {
  let sent: unknown
  const upload = { fileName: 'a.txt', mimeType: 'text/plain', byteSize: 1, status: 'ready' } as const
  const api: DeliveryApi = { send: ({ body }) => Promise.resolve((sent = body)) }
  const attachments = [
    { ...upload, id: '1', attachmentId: 'one' },
    { ...upload, id: '2', attachmentId: 'two' },
  ]
  await sendInput(api, { ...input, attachments, speed: 'fast' }, {}, () => null)
  expect(sent).toEqual({ conversation_id: 'main', text: 'Hello', attachment_ids: ['one', 'two'], speed: 'fast' })
})

test('the local time names its offset', () => {
  const date = new Date(2024, 2, 5, 9, 7, 3, 45)
  for (const [minutes, offset] of [
    [210, '-03:30'],
    [0, '+00:00'],
    [-345, '+05:45'],
  ] as const) {
    date.getTimezoneOffset = () => minutes
    expect(clientTime(date, 'Some/Where')).toEqual({ time_zone: 'Some/Where', at: `2024-03-05T09:07:03.045${offset}` })
  }
  expect(clientTime(date, '')).toBeNull()
})
