import { expect, test } from 'vitest'
import { openThreadsOf, stripRuntimeContext, threadRecords, threadsSummary, threadWords } from './open-rows.ts'

const open = (...states: unknown[]) =>
  openThreadsOf(threadRecords(states.map((state, index) => ({ id: `t${index}`, state }))) ?? [])

test.each([
  [
    ['working', 'ongoing', 'needs_you', 'done', 'working', null],
    ['t2', 't0', 't4', 't1'],
    '1 thread needs you, 4 open',
  ],
  [['needs_you', 'needs_you'], ['t0', 't1'], '2 threads need you, 2 open'],
  [['working', 'working'], ['t0', 't1'], '2 threads running'],
  [['ongoing', 'unheard of'], ['t0'], '1 thread open'],
])('of %j these are open', (states, ids, summary) => {
  expect(open(...states).map(({ id }) => id)).toEqual(ids)
  expect(threadsSummary(open(...states))).toBe(summary)
})

test('a row says what a person should know, and nothing that the runtime wrote for itself', () => {
  const row = {
    ...open('working')[0]!,
    title: 'Count',
    active: true,
    started_at: '2026-05-01T10:00:00Z',
    preview: '<<<BEGIN_OPENCLAW x',
  }
  expect(threadWords(row, Date.parse('2026-05-01T10:05:00Z'))).toEqual({
    age: '5m',
    model: 'Model unavailable',
    detail: 'Working',
    tooltip: 'Count · Model unavailable · Working',
  })
  expect(
    stripRuntimeContext(
      'a<<<BEGIN_OPENCLAW_1\nb<<<END_OPENCLAW_INTERNAL_CONTEXT>>>c OpenClaw runtime context: d\nEnd OpenClaw runtime context. e',
    ),
  ).toBe('ac  e')
})
