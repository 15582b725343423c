import { expect, test } from 'vitest'
import type { ConversationRecord } from '#ui/state/conversation/types.ts'
import type { AttentionItem } from '../attention.ts'
import type { AttentionDigest } from '../digest.ts'
import { buildRadarLanes, cleanSnippet } from './lanes.ts'
import { placeAfterKey } from './roving-focus.ts'
import { hourTicks } from './ticks.ts'

const now = Date.parse('2026-06-10T12:00:00Z')
const ago = (hours: number) => new Date(now - hours * 3_600_000).toISOString()

function laneOf(
  item: Partial<AttentionItem>,
  messages: readonly [role: string, hours: number][] = [],
  isRunning = false,
) {
  const whole = { agentId: 'a', name: 'Ada', unread: true, runningSubagents: 0, at: null, reasons: [], ...item }
  const digest = { generatedAt: ago(0), windowHours: 24, items: [whole] } as unknown as AttentionDigest
  const main = {
    has_active_run: isRunning,
    messages: messages.map(([role, hours], id) => ({ id: String(id), role, text: 'Hello', created_at: ago(hours) })),
  }
  return buildRadarLanes(digest, new Map([['a', main as unknown as ConversationRecord]]))[0]
}
const marks = (lane: ReturnType<typeof laneOf>) =>
  lane?.events.map(({ kind, label, position, earlier }) => [kind, label, position, earlier ?? false])

test('what made an agent need the person takes the place of the reply that said so', () => {
  const needs = { bucket: 'needs_you', reasons: ['Asked you a question'] } as const
  expect(
    marks(
      laneOf({ ...needs, at: ago(6) }, [
        ['user', 12],
        ['assistant', 6],
      ]),
    ),
  ).toEqual([
    ['user', 'You wrote', 0.5, false],
    ['attention', 'Asked you a question', 0.75, false],
  ])
  expect(marks(laneOf({ ...needs, at: ago(30) }))).toEqual([['attention', 'Asked you a question', 0, true]])
  expect(marks(laneOf({ ...needs, reasons: ['Last run failed'], failed: true, at: ago(6) }))).toEqual([
    ['failure', 'Last run failed', 0.75, false],
  ])
})

test('what came since the minute began stands at its end', () => {
  expect(marks(laneOf({ bucket: 'working' }, [['user', -0.01]], true))).toEqual([['user', 'You wrote', 1, false]])
})

test('only the newest events are drawn, and always why the person is needed', () => {
  const messages = Array.from({ length: 50 }, (_, index): [string, number] => ['user', 12 - index / 10])
  const lane = laneOf({ bucket: 'needs_you', reasons: ['New updates'], at: ago(20) }, messages)
  expect(lane?.events).toHaveLength(40)
  expect(lane?.events[0]?.kind).toBe('attention')
})

test.each([
  ['long before the window', [['user', 30]] as [string, number][], 0],
  ['nobody knows when', [], 0.97],
])('a run that began %s', (_, messages, start) => {
  expect(laneOf({ bucket: 'working' }, messages, true)?.span).toEqual({ start, subagents: 0 })
})

test('an agent without events has no lane', () => {
  expect(laneOf({ bucket: 'working' })).toBeUndefined()
  expect(laneOf({ bucket: 'quiet' }, [['user', 1]])).toBeUndefined()
})

test('hours are named by the clock on the wall', () => {
  const end = new Date(2026, 5, 10, 14, 20).getTime()
  expect(hourTicks(end, 24, 6).map(({ label }) => label)).toEqual(['6pm', '12am', '6am', '12pm'])
})

test('a message becomes one plain line', () => {
  expect(cleanSnippet('# **Done**\n```\ncode\n```\n> all')).toBe('Done all')
  expect(cleanSnippet('word '.repeat(60))).toHaveLength(160)
})

test('the arrow keys go along a lane, and to what matters in the next one', () => {
  const lane = (kinds: string[]) => ({ events: kinds.map((kind) => ({ kind })) }) as never
  const lanes = [lane(['user', 'reply']), lane(['attention', 'reply'])]
  const from = (event: number, key: string, at = 0) => placeAfterKey(lanes, { lane: at, event }, key)
  expect(from(0, 'ArrowLeft')).toEqual({ lane: 0, event: -1 })
  expect(from(-1, 'ArrowLeft')).toBeNull()
  expect(from(1, 'ArrowDown')).toEqual({ lane: 1, event: 0 })
  expect(from(0, 'End', 1)).toEqual({ lane: 1, event: 1 })
  expect(from(0, 'a')).toBeUndefined()
})
