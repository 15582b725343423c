import type { ConversationMessage } from '#shared/records/message.ts'
import { describe, expect, test } from 'vitest'
import type { PendingInput } from '../delivery/types.ts'
import { createTestClock } from '../delivery/test-clock.ts'
import { cacheableConversation, carrySettledRun, newestForCache } from './cached-record.ts'
import { createConversationClient } from './client.ts'
import type { AgentEvent, ConversationClient, ConversationClientOptions, ConversationRecord } from './types.ts'

const conversation_id = 'main'
const run_id = 'run_1'
const time = (second: number): string => new Date(Date.UTC(2030, 0, 1, 0, 0, second)).toISOString()

const earlier: ConversationMessage[] = [
  { id: 'old_1', role: 'user', text: 'Hello', run_id: 'run_0', created_at: time(0) },
  { id: 'old_2', role: 'assistant', text: 'Hello! How can I help?', run_id: 'run_0', created_at: time(1) },
]
const question: ConversationMessage = {
  id: 'm_1',
  role: 'user',
  text: 'Two things, please',
  run_id,
  created_at: time(10),
}
const first: ConversationMessage = {
  id: 'm_2',
  role: 'assistant',
  text: 'Here comes a list',
  run_id,
  created_at: time(11),
}
const second: ConversationMessage = {
  id: 'm_3',
  role: 'assistant',
  text: 'Finally my summary',
  run_id,
  created_at: time(12),
}

const idle: ConversationRecord = {
  conversation_id,
  messages: earlier,
  older_cursor: 'older',
  can_send: true,
  has_active_run: false,
}
const input: PendingInput = {
  organizationId: 'org_1',
  agentId: 'agent_1',
  conversationId: conversation_id,
  key: 'key_1',
  text: 'Two things, please ',
}
const receipt = { conversation_id, status: 'running', run_id, delivery_status: 'delivered' }

/** One event as a step, with the record that the service would send right after it. */
interface Step {
  readonly name: string
  readonly apply: (client: ConversationClient) => void
  readonly after: ConversationRecord
}

interface DeltaForm {
  readonly hasId: boolean
  readonly hasText: boolean
}

function createStream({ hasId, hasText }: DeltaForm): Step[] {
  const steps: Step[] = []
  let record = idle
  let seq = 0
  const add = (event: AgentEvent, change: Partial<ConversationRecord>): void => {
    record = { ...record, ...change }
    const name = event.type === 'delta' ? `delta ${event.seq}` : event.type
    steps.push({ name, apply: (client) => client.event(event), after: record })
  }
  const stream = (message: ConversationMessage): void => {
    let text = ''
    for (const delta_text of message.text.split(/(?= )/)) {
      text += delta_text
      const event: AgentEvent = {
        type: 'delta',
        conversation_id,
        run_id,
        seq: ++seq,
        delta_text,
        ...(hasId && { message_id: message.id }),
        ...(hasText && { text }),
      }
      add(event, { in_flight_run: { run_id, text } })
    }
    add({ type: 'message', conversation_id, message }, { messages: [...record.messages, message], in_flight_run: null })
  }
  const running = { run_id, status: 'running' }
  add({ type: 'run', conversation_id, ...running }, { run: running, has_active_run: true })
  add({ type: 'message', conversation_id, message: question }, { messages: [...record.messages, question] })
  stream(first)
  stream(second)
  const completed = { run_id, status: 'completed' }
  add({ type: 'run', conversation_id, ...completed }, { run: completed, has_active_run: false })
  return steps
}

const accept: Step = { name: 'receipt', apply: (client) => client.accepted(receipt, undefined, 'key_1'), after: idle }
const reconnect = (record: ConversationRecord): Step => ({
  name: 'reconnect',
  apply(client) {
    client.connection('reconnecting')
    client.event({ type: 'snapshot', ...record })
  },
  after: record,
})

/** As a reading by the caller brings it, here of a conversation of several pages or of one. */
const reading = (record: ConversationRecord, older_cursor: string | null): Step => ({
  name: 'reading',
  apply: (client) => client.snapshot({ ...record, older_cursor }),
  after: record,
})

/** What a row shows, whichever copy of it stands there. */
function subjectOf({ role, text }: ConversationMessage): string {
  const word = text.trim().split(' ')[0]!
  const whole = [...earlier, question, first, second].find(
    (message) => message.role === role && message.text.split(' ').includes(word),
  )
  return whole?.id ?? `unknown: ${text}`
}

function startClient(): ConversationClient {
  const client = createConversationClient(idle, { runtime: createTestClock() })
  client.event({ type: 'snapshot', ...idle })
  client.submitting(input)
  return client
}

/** Plays the steps and watches every row from its first appearance on. */
function play(steps: readonly Step[], client = startClient()): ConversationClient {
  const rowIds = new Map<string, string>()
  const played: string[] = []
  for (const step of steps) {
    step.apply(client)
    played.push(step.name)
    const rows = client.getCanonicalMessages()
    const shown = new Map(rows.map((row) => [subjectOf(row), row.id]))
    const story = played.join(', ')
    expect(shown.size, `a row doubled after: ${story}`).toBe(rows.length)
    for (const [subject, id] of rowIds) expect(shown.get(subject), `${subject} after: ${story}`).toBe(id)
    for (const [subject, id] of shown) rowIds.set(subject, id)
  }
  return client
}

function expectWhole(client: ConversationClient): void {
  const texts = client.getCanonicalMessages().map(({ text }) => text.trim())
  expect(texts).toEqual([...earlier, question, first, second].map(({ text }) => text))
  expect(client.getSnapshot().active).toBe(false)
}

describe.each([
  { hasId: true, hasText: false },
  { hasId: true, hasText: true },
  { hasId: false, hasText: true },
  { hasId: false, hasText: false },
])('a stream of events, its deltas with $hasId, $hasText', (form) => {
  const stream = createStream(form)
  const whole = [accept, ...stream]

  test('is shown whole', () => expectWhole(play(whole)))

  test('may repeat every event, and itself', () => {
    expectWhole(play(whole.flatMap((step) => [step, step])))
    expectWhole(play([...whole, ...stream]))
  })

  test('may be cut anywhere, for any time', () => {
    for (let cut = 0; cut <= stream.length; cut++) {
      for (let back = cut; back <= stream.length; back++) {
        const record = back === 0 ? idle : stream[back - 1]!.after
        expectWhole(play([accept, ...stream.slice(0, cut), reconnect(record), ...stream.slice(back)]))
      }
    }
  })

  test('may bring the receipt late', () => {
    for (let at = 0; at <= stream.length; at++) expectWhole(play(stream.toSpliced(at, 0, accept)))
  })

  test('may bring a page that was read earlier', () => {
    for (let at = 1; at <= stream.length; at++) {
      for (let read = 1; read <= at; read++) {
        const { after } = stream[read - 1]!
        for (const page of [reconnect(after), reading(after, 'older'), reading(after, null)]) {
          expectWhole(play([accept, ...stream.toSpliced(at, 0, page)]))
        }
      }
    }
  })

  test('may be left anywhere, and taken up from the cached copy', () => {
    for (let at = 1; at <= stream.length; at++) {
      for (let read = 1; read <= at; read++) {
        const left = play([accept, ...stream.slice(0, at).toSpliced(read, 0, reconnect(stream[read - 1]!.after))])
        const cached = left.getRecentConversation()
        const client = createConversationClient(cached, { runtime: createTestClock() })
        const show: Step = {
          name: `copy after ${at} with the page after ${read}`,
          apply: () => client.snapshot(cached),
          after: cached,
        }
        expectWhole(play([show, reconnect(stream[at - 1]!.after), ...stream.slice(at)], client))
      }
    }
  })

  // Without ids nothing tells a late message from the next one.
  test.runIf(form.hasId)('may come out of order', () => {
    for (let from = 0; from < whole.length; from++) {
      for (let to = 0; to < whole.length; to++) {
        const client = play(whole.toSpliced(from, 1).toSpliced(to, 0, whole[from]!))
        expect(new Set(client.getCanonicalMessages().map(({ text }) => text.trim()))).toEqual(
          new Set([...earlier, question, first, second].map(({ text }) => text)),
        )
      }
    }
  })
})

test.each([
  { reported: undefined, kept: { run_id, status: 'completed' } },
  { reported: { run_id, status: 'unknown' }, kept: { run_id, status: 'completed' } },
  { reported: { run_id: 'run_2', status: 'failed' }, kept: { run_id: 'run_2', status: 'failed' } },
])('a known outcome stands until the service reports another run ($reported)', ({ reported, kept }) => {
  const { runId, keep } = carrySettledRun(run_id, { run_id, status: 'completed' })
  expect(runId).toBeUndefined()
  expect(keep({ ...idle, run: reported }).run).toEqual(kept)
})

describe('the view of a conversation', () => {
  const start = (options: ConversationClientOptions = {}) => {
    const clock = createTestClock()
    const client = createConversationClient(idle, { runtime: clock, ...options })
    client.event({ type: 'snapshot', ...idle })
    return { clock, client, view: () => client.getSnapshot() }
  }
  const delta = (seq: number, delta_text: string): AgentEvent => ({
    type: 'delta',
    conversation_id,
    run_id,
    seq,
    delta_text,
  })

  test('admits one input at a time, and takes no older message for it', () => {
    const { client } = start()
    const admitted = client.submitting({ ...input, text: 'Hello' })
    expect(admitted).toMatchObject({ baseline: ['old_1', 'old_2'] })
    expect(client.submitting({ ...input, key: 'key_2' })).toBeNull()
    expect(client.getCanonicalMessages().map(({ id }) => id)).toEqual(['old_1', 'old_2', 'optimistic:key_1'])
  })

  test('follows an input that the service holds', () => {
    const { client } = start()
    client.submitting(input)
    const held = { ...question, delivery: 'waiting' } as const
    client.snapshot({ ...idle, pending_inputs: [held] })
    client.waiting({ ...receipt, delivery_status: 'waiting' })
    expect(client.getCanonicalMessages().slice(2)).toMatchObject([{ id: 'optimistic:key_1', delivery: 'waiting' }])
    client.accepted(receipt)
    client.event({ type: 'message', conversation_id, message: question })
    expect(client.getCanonicalMessages().slice(2)).toMatchObject([{ id: 'optimistic:key_1', run_id }])
    expect(client.getCanonicalMessages()[2]).not.toHaveProperty('delivery')
  })

  test('finds the held message of an input that is restored after it', () => {
    const { client } = start()
    client.snapshot({ ...idle, pending_inputs: [{ ...question, delivery: 'waiting' }] })
    client.restoreDelivery(input)
    client.snapshot({ ...idle, pending_inputs: [{ ...question, delivery: 'waiting' }] })
    expect(client.getCanonicalMessages().slice(2)).toMatchObject([{ delivery: 'waiting' }])
  })

  test('shows an input from before a reload below everything that the service has, until it has its place there', () => {
    const { client } = start()
    const rows = () => client.getCanonicalMessages().map(({ id }) => id)
    client.restoreDelivery({ ...input, baseline: ['old_1'] })
    const news: ConversationMessage = { id: 'news', role: 'assistant', text: 'Meanwhile', created_at: time(5) }
    client.event({ type: 'snapshot', ...idle, messages: [...earlier, news] })
    expect(rows()).toEqual(['old_1', 'old_2', 'news', 'optimistic:key_1'])
    client.submitting(input)
    client.accepted(receipt)
    client.event({ type: 'message', conversation_id, message: { ...news, id: 'more', created_at: time(20) } })
    const confirmed = ['old_1', 'old_2', 'news', 'optimistic:key_1', 'more']
    expect(rows()).toEqual(confirmed)
    client.snapshot({ ...idle, messages: [...earlier, news, question, { ...news, id: 'more', created_at: time(20) }] })
    expect(rows()).toEqual(confirmed)
  })

  test('shows an input from before a reload once when its message comes before the receipt', () => {
    const { client } = start()
    client.restoreDelivery({ ...input, baseline: ['old_1', 'old_2'] })
    client.submitting(input)
    client.event({ type: 'message', conversation_id, message: question })
    const rows = ['old_1', 'old_2', 'optimistic:key_1']
    expect(client.getCanonicalMessages().map(({ id }) => id)).toEqual(rows)
    client.accepted(receipt)
    expect(client.getCanonicalMessages().map(({ id }) => id)).toEqual(rows)
  })

  test('gives a row back when the receipt names another run', () => {
    const { client } = start()
    client.submitting(input)
    client.event({ type: 'message', conversation_id, message: { ...question, id: 'other', run_id: 'run_2' } })
    expect(client.getCanonicalMessages()).toHaveLength(3)
    client.accepted(receipt)
    expect(client.getCanonicalMessages().map(({ id }) => id)).toEqual(['old_1', 'old_2', 'optimistic:key_1', 'other'])
  })

  test('publishes streamed text at most every 16 ms, and nothing of a finished run', () => {
    const { client, clock, view } = start({ deltaPublishIntervalMs: 16 })
    const text = () => view().messages.at(-1)!.text
    client.event(delta(1, 'One'))
    expect(text()).toBe('One')
    client.event(delta(2, ' two'))
    expect(text()).toBe('One')
    clock.advance(16)
    expect(text()).toBe('One two')
    client.event({ type: 'run', conversation_id, run_id, status: 'completed' })
    client.event(delta(3, ' three'))
    clock.advance(16)
    expect(text()).toBe('One two')
    expect(view().active).toBe(false)
    expect(client.runResult(run_id)).toMatchObject({ status: 'completed', text: 'One two' })
  })

  test('keeps rows and controls that a change does not touch', () => {
    const { client, view } = start()
    client.event(delta(1, 'One'))
    const [before, control] = [view(), client.getControlSnapshot()]
    client.event(delta(2, ' two'))
    expect(view().messages[0]).toBe(before.messages[0])
    expect(client.getControlSnapshot()).toBe(control)
    client.event({ type: 'snapshot', ...structuredClone(idle) })
    expect(view().messages[0]).toBe(before.messages[0])
  })

  test('is cached with its newest 80 messages, before which the older ones still load', () => {
    const all = Array.from({ length: 100 }, (_, index): ConversationMessage => ({
      id: `message_${index}`,
      role: 'assistant',
      text: 'Hello',
      created_at: time(index),
    }))
    const page = (start: number, end: number): ConversationRecord => ({
      ...idle,
      messages: all.slice(start, end),
      older_cursor: start > 0 ? String(start) : null,
    })
    const client = createConversationClient(page(10, 90))
    client.event({ type: 'message', conversation_id, message: all[90]! })
    const cached = newestForCache(client.getRecentConversation())
    expect(cacheableConversation(cached)?.messages).toEqual(all.slice(11, 91))

    for (const { name, latest } of [
      { name: 'a page that meets the copy', latest: page(15, 95) },
      { name: 'a page beyond it', latest: page(92, 100) },
    ]) {
      const next = createConversationClient(cached)
      next.snapshot(cached)
      expect(next.getSnapshot().conversation.older_cursor, name).toBeFalsy()
      next.event({ type: 'snapshot', ...latest })
      const start = Number(latest.older_cursor)
      expect(next.prependHistory(page(0, start), String(start)), name).toBe(true)
      expect(next.getSnapshot().messages, name).toEqual([...all.slice(0, start), ...latest.messages])
    }
  })

  test('is cached with as many of its long messages as there is room for', () => {
    const message = (id: string, length: number): ConversationMessage => ({
      id,
      role: 'assistant',
      text: 'é'.repeat(length / 2),
    })
    const cachedIds = (...lengths: number[]) => {
      const messages = lengths.map((length, index) => message(`m${index}`, length))
      const cached = cacheableConversation(newestForCache({ ...idle, messages }))
      return cached?.messages.map(({ id }) => id) ?? null
    }
    expect(cachedIds(200_000, 200_000)).toEqual(['m0', 'm1'])
    expect(cachedIds(200_000, 200_000, 200_000)).toEqual(['m1', 'm2'])
    expect(cachedIds(200_000, 600_000)).toBeNull()

    const whole = { ...idle, messages: [message('m0', 200_000), message('m1', 200_000)] }
    const missing = 524_288 - new TextEncoder().encode(JSON.stringify(whole)).length
    const full = {
      ...idle,
      messages: [{ ...whole.messages[0]!, text: whole.messages[0]!.text + 'a'.repeat(missing) }, whole.messages[1]!],
    }
    expect(cacheableConversation(newestForCache(full))).toBe(full)
  })

  test('gives up a run that stays silent for a minute', () => {
    const { client, clock, view } = start()
    client.submitting(input)
    client.accepted(receipt)
    clock.advance(59_999)
    expect(view()).toMatchObject({ active: true, error: null })
    clock.advance(1)
    expect(view().error).toMatch(/^The agent stopped reporting this run/)
  })

  test('says nothing of a silent run before the service has answered', () => {
    const record = { ...idle, messages: [...earlier, question] }
    const client = createConversationClient(record, { accepted: receipt, acceptedAt: 1 })
    client.snapshot(record)
    expect(client.getSnapshot().error).toBeNull()
    client.event({ type: 'snapshot', ...record })
    expect(client.getSnapshot().error).toMatch(/^The agent stopped reporting this run/)
  })

  test('sees that a run ended, and another after it, while the stream was cut', () => {
    const { client, clock, view } = start()
    client.event({ type: 'run', conversation_id, run_id, status: 'running' })
    client.connection('reconnecting')
    const run = { run_id: 'run_2', status: 'completed' }
    client.event({ type: 'snapshot', ...idle, messages: [...earlier, question, first], run, active_run_ids: [] })
    expect(view().active).toBe(false)
    clock.advance(60_000)
    expect(view().error).toBeNull()
  })

  test('shows once what was under way before a long absence', () => {
    const { client, view } = start()
    client.submitting(input)
    client.event(delta(1, 'Here comes'))
    client.connection('reconnecting')
    const latest = [{ ...second, id: 'm_9', run_id: 'run_9', text: 'Done long ago' }]
    client.event({ type: 'snapshot', ...idle, messages: latest, older_cursor: 'gap', active_run_ids: [] })
    expect(client.prependHistory({ ...idle, messages: [...earlier, question, first] }, 'gap')).toBe(true)
    const texts = [...earlier, question, first, ...latest].map(({ text }) => text)
    expect(view().messages.map(({ text }) => text)).toEqual(texts)
  })

  test('shows the first message of a conversation once after a long absence', () => {
    const client = createConversationClient({ ...idle, messages: [], older_cursor: null })
    client.submitting(input)
    client.accepted(receipt)
    client.connection('reconnecting')
    client.event({ type: 'snapshot', ...idle, messages: [second], older_cursor: 'gap' })
    expect(client.prependHistory({ ...idle, messages: [question, first], older_cursor: null }, 'gap')).toBe(true)
    expect(client.getCanonicalMessages().map(({ text }) => text)).toEqual(
      [question, first, second].map(({ text }) => text),
    )
  })

  test('keeps a new message at the end while what was missed has one with the same words', () => {
    const { client, view } = start()
    client.connection('reconnecting')
    const latest = [{ ...second, id: 'm_9', run_id: 'run_9' }]
    client.event({ type: 'snapshot', ...idle, messages: latest, older_cursor: 'gap', active_run_ids: [] })
    client.submitting(input)
    client.prependHistory({ ...idle, messages: [...earlier, question, first] }, 'gap')
    expect(view().messages.at(-1)).toMatchObject({ text: input.text, sending: true })
    expect(view().messages).toHaveLength(6)
  })

  test.each([
    { name: 'was answered', messages: [question, first] },
    { name: 'is long past', messages: [{ ...first, run_id: 'run_2' }] },
  ])('opens without a word about a run that $name', ({ messages }) => {
    const run = { run_id: 'run_2', status: 'completed' }
    const record = { ...idle, messages, run, active_run_ids: [] }
    const client = createConversationClient(record, { accepted: receipt, acceptedAt: 1 })
    client.snapshot(record)
    expect(client.getSnapshot()).toMatchObject({ active: false, error: null })
  })

  test('lets text appear that came while nobody looked', () => {
    const { client, clock, view } = start({ animateText: () => true })
    client.dispose()
    client.event(delta(1, 'One'))
    client.resume()
    clock.advance(1000)
    expect(view().messages.at(-1)!.text).toBe('One')
  })

  test('hides a short reconnect', () => {
    const { client, clock, view } = start()
    client.connection('reconnecting')
    clock.advance(4999)
    expect(view().connection).toBe('connected')
    clock.advance(1)
    expect(view().connection).toBe('reconnecting')
  })

  test('shows the warning of a command until the next input', () => {
    const { client, view } = start()
    client.submitting(input)
    client.accepted({ conversation_id, status: 'completed', aborted: true, aborted_run_ids: [], warning: 'Careful' })
    expect(view()).toMatchObject({ error: 'Careful', submitting: false })
    expect(view().messages).toHaveLength(2)
    client.submitting({ ...input, key: 'key_2' })
    expect(view().error).toBeNull()
  })

  test('keeps sixteen device activities, dropping ended ones first', () => {
    const { client, view } = start()
    const send = (seq: number, status: 'running' | 'completed') =>
      client.event({
        type: 'device',
        conversation_id,
        activity: {
          run_id,
          tool_call_id: `call_${seq % 100}`,
          seq,
          device_id: 'device_registration_1',
          device_name: 'Laptop',
          provider: 'codex',
          status,
          text: '',
          truncated: false,
        },
      })
    const calls = () => view().deviceActivities.map(({ tool_call_id }) => tool_call_id)
    for (let seq = 0; seq < 17; seq++) send(seq, 'running')
    expect(calls()).toHaveLength(16)
    expect(calls()).not.toContain('call_16')
    send(105, 'completed')
    send(117, 'running')
    expect(calls()).toHaveLength(16)
    expect(calls()).not.toContain('call_5')
    expect(calls()).toContain('call_17')
  })

  test('of the past takes no inputs and shows no activity', () => {
    const { client, view } = start({ historical: true })
    expect(client.submitting(input)).toBeNull()
    client.event({ type: 'reasoning', conversation_id, run_id, title: 'Thinking' })
    client.event({ type: 'browser', conversation_id, id: 'b', url: 'https://example.com' })
    expect(view()).toMatchObject({ canSend: false, active: false, reasoning: null, browser: null })
  })
})
