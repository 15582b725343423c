import type { ConversationMessage } from '#shared/records/message.ts'
import { describe, expect, test } from 'vitest'
import { createHistoryWindows } from './history-windows.ts'
import { orderMessages } from './order-messages.ts'

const time = (second: number): string => new Date(Date.UTC(2030, 0, 1, 0, 0, second)).toISOString()

/** `a/r1@5` is message a of run r1, made at second 5. */
function messages(text: string): ConversationMessage[] {
  return text
    .split(' ')
    .filter(Boolean)
    .map((item) => {
      const [, id = '', run, second] = /^([^/@]+)(?:\/([^@]+))?(?:@(\d+))?$/.exec(item)!
      const isUser = id.startsWith('u')
      return {
        id,
        role: isUser ? 'user' : 'assistant',
        text: id,
        ...(run && { run_id: run }),
        ...(second && { created_at: time(Number(second)) }),
      }
    })
}
const ids = (list: readonly ConversationMessage[]): string => list.map(({ id }) => id).join(' ')
const page = (text: string, older_cursor: string | null = null) => ({ messages: messages(text), older_cursor })

describe('history windows', () => {
  test.each([
    { name: 'a snapshot of the whole conversation stands alone', steps: [page('b c')], expected: 'b c', cursor: null },
    { name: 'an overlap joins', steps: [page('b c d', 'p2')], expected: 'a b c d', cursor: 'p1' },
    { name: 'a gap stays open', steps: [page('x y', 'p2')], expected: 'a b x y', cursor: 'p2' },
    { name: 'hidden tools go', first: 'a b hidden-tools:1', steps: [page('b', 'p')], expected: 'a b', cursor: 'p1' },
    {
      name: 'what a run no longer has goes, and what is newer stays with its run',
      first: 'a/r1@1 old/r1@2 new/r1@9',
      steps: [page('a/r1@1 b/r1@3 c/r2@4', 'p')],
      expected: 'a b new c',
      cursor: 'p1',
    },
    {
      name: 'what was written amid an answer outlasts a snapshot that begins right after it',
      first: 'a/r1@1 b/r1@3 u2/r2@2 c/r2@4',
      steps: [page('b/r1@3 c/r2@4', 'p')],
      expected: 'a u2 b c',
      cursor: 'p1',
    },
  ])('$name', ({ first = 'a b', steps, expected, cursor }) => {
    const history = createHistoryWindows(page(first, 'p1'))
    for (const step of steps) history.snapshot(step)
    expect([ids(history.messages()), history.cursor()]).toEqual([expected, cursor])
  })

  test.each([null, 'p'])('what comes while a page is made stays, and what was removed goes (%s)', (cursor) => {
    const history = createHistoryWindows(page('a/r1@1', cursor))
    const agentWentOn = page('a/r1@1 b/r1@5', cursor)
    const arrive = (text: string) => history.append(messages(text)[0]!)
    arrive('u1/r1@3')
    history.snapshot(agentWentOn)
    expect(ids(history.messages())).toBe('a b u1')
    history.snapshot(agentWentOn)
    expect(ids(history.messages())).toBe('a b')

    const before = history.arrivals()
    arrive('u2/r1@4')
    history.snapshot(agentWentOn, before)
    expect(ids(history.messages())).toBe('a b u2')
    history.snapshot(agentWentOn, history.arrivals())
    expect(ids(history.messages())).toBe('a b')

    arrive('u3/r1@4')
    history.streamBegins()
    history.snapshot(agentWentOn)
    expect(ids(history.messages())).toBe('a b')
  })

  test('an older page closes the gap, and a stale cursor is refused', () => {
    const history = createHistoryWindows(page('a b', 'p1'))
    history.snapshot(page('x y', 'p2'))
    expect(history.prepend(page('w', 'p0'), 'p1')).toBe(false)
    expect(history.prepend(page('b w', 'p3'), 'p2')).toBe(true)
    expect([ids(history.messages()), history.cursor()]).toEqual(['a b w x y', 'p1'])
    expect(history.prepend(page('first', 'p1'), 'p1')).toBe(true)
    expect([ids(history.messages()), history.cursor()]).toEqual(['first a b w x y', null])
  })

  test('a message is updated where it stands, also beyond a gap', () => {
    const history = createHistoryWindows(page('a b', 'p1'))
    history.snapshot(page('x y', 'p2'))
    history.append({ ...messages('a')[0]!, text: 'changed' })
    history.append(messages('z')[0]!, 'x')
    expect(ids(history.messages())).toBe('a b x z y')
    expect(history.messages()[0]!.text).toBe('changed')
    history.snapshot(page('y q', 'p3'))
    expect([ids(history.messages()), history.cursor()]).toEqual(['a b x z y q', 'p2'])
  })

  test('a finished compaction is never shown running again', () => {
    const compaction = (status: 'running' | 'completed'): ConversationMessage => ({
      ...messages('a')[0]!,
      schema_version: 1,
      parts: [{ id: 'p', type: 'compaction', status }],
    })
    const history = createHistoryWindows({ messages: [compaction('completed')], older_cursor: 'p1' })
    history.snapshot({ messages: [compaction('running')], older_cursor: 'p1' })
    history.append(compaction('running'))
    expect(history.messages()).toEqual([compaction('completed')])
  })
})

describe('client-only messages', () => {
  test.each([
    {
      name: 'an input goes to the end and stays there',
      steps: [
        ['a b', 'u1'],
        ['a b c', 'u1'],
      ],
      expected: 'a b u1 c',
    },
    {
      name: 'an answer follows its run',
      steps: [
        ['u1/r1 a/r1 u2/r2', 's/r1'],
        ['u1/r1 a/r1 u2/r2 b/r2', 's/r1'],
      ],
      expected: 'u1 a s u2 b',
    },
    { name: 'an answer follows its own input', steps: [['a', 's/r1 u1/r1']], expected: 'a u1 s' },
    { name: 'a held input goes by its time', steps: [['a@1 b@5 c@9', 'u1@6']], expected: 'a b u1 c' },
    {
      name: 'an older one goes first',
      steps: [
        ['a@5 b@6', 'u1@1'],
        ['a@5 b@6', 'u1@1'],
      ],
      expected: 'u1 a b',
    },
    {
      name: 'a confirmed one is not repeated',
      steps: [
        ['a', 'u1'],
        ['a u1 b', 'u1'],
      ],
      expected: 'a u1 b',
    },
    {
      name: 'an answer stays when its input is confirmed',
      steps: [
        ['a', 'u1/r1 s/r1'],
        ['a u1/r1', 's/r1'],
        ['a u1/r1 u2/r2', 's/r1'],
      ],
      expected: 'a u1 s u2',
    },
  ])('$name', ({ steps, expected }) => {
    const order = orderMessages()
    let rows: readonly ConversationMessage[] = []
    for (const [base, clientOnly] of steps) rows = order(messages(base!), messages(clientOnly!))
    expect(ids(rows)).toBe(expected)
  })
})
