import { expect, test } from 'vitest'
import type { ConversationRow } from '#ui/state/cache/rows.ts'
import { agentsControllingComputer } from './controlling.ts'
import { dropMove } from './drop-move.ts'
import { nameMatcher } from './matching.ts'
import { piecesOf } from './row-window.ts'

test.each([
  ['', 'Front Desk', true],
  ['  ', 'Front Desk', true],
  ['DESK front', 'Front Desk', true],
  ['ont sk', 'Front Desk', true],
  ['desk back', 'Front Desk', false],
  ['מהק', 'נועה מהקבלה', true],
])('a search for "%s" and the name "%s": %s', (search, name, isFound) => {
  expect(nameMatcher(search).matches(name)).toBe(isFound)
})

test.each([
  ['a', 'c', { after_id: 'c' }],
  ['d', 'b', { after_id: 'a' }],
  ['c', 'a', { before_id: 'a' }],
  ['b', 'b', null],
  ['b', 'gone', null],
])('%s dropped on %s', (dragged, target, move) => {
  expect(dropMove(['a', 'b', 'c', 'd'], dragged, target)).toEqual(move)
})

const startedAt = 1_000_000
const now = startedAt + 100_000

function seen(steps: readonly (readonly [label: string, status: string])[], changes: Partial<ConversationRow> = {}) {
  const messages = steps.map(([label, status], index) => ({
    id: `m${index}`,
    role: 'assistant',
    text: '',
    run_id: 'run',
    parts: [{ id: `p${index}`, type: 'tool_activity', tool_call_id: 'call', label, status }],
  }))
  const value = { conversation_id: 'main', can_send: true, has_active_run: true, active_run_ids: ['run'], messages }
  return { id: 'x', agentId: 'kestrel', observedAt: now - 1000, value, ...changes } as ConversationRow
}
const using = seen([['Use computer', 'running']])

test.each([
  ['a running call', using, true],
  ['another tool', seen([['Read file', 'running']]), false],
  [
    'a call that has ended since',
    seen([
      ['Use browser', 'running'],
      ['Use browser', 'completed'],
    ]),
    false,
  ],
  ['a run that has ended', { ...using, value: { ...using.value, active_run_ids: [] } }, false],
  ['seen 46 s ago', { ...using, observedAt: now - 46_000 }, false],
  ['followed until 44 s ago', seen([['Use computer', 'running']], { id: 'followed', observedAt: startedAt }), true],
  ['seen before the page started', { ...using, observedAt: startedAt - 1 }, false],
  ['seen in the future', { ...using, observedAt: now + 1 }, false],
])('controlling a computer: %s', (_, row, isControlling) => {
  expect(agentsControllingComputer([row], startedAt, now, new Map([['followed', now - 44_000]]))).toEqual(
    isControlling ? ['kestrel'] : [],
  )
})

test('rows far from the view leave a gap of their height, save those that are in use', () => {
  expect(piecesOf(10, { first: 4, last: 5 }, (index) => index === 1)).toEqual([
    { gapBefore: 1, rows: 1 },
    { index: 1 },
    { gapBefore: 4, rows: 2 },
    { index: 4 },
    { index: 5 },
    { gapBefore: 10, rows: 4 },
  ])
})
