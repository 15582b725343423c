import { expect, test } from 'vitest'
import { addBrowserRecent } from './browser-recents.ts'
import { reorderRoster, rosterMoveFor } from './roster-moves.ts'
import { orderRemoteTabs } from './view-state.ts'

const ids = ['a', 'b', 'c', 'd']

test.each([
  ['a', 'up', null],
  ['a', 'top', null],
  ['d', 'down', null],
  ['x', 'down', null],
  ['b', 'down', 'acbd'],
  ['c', 'up', 'acbd'],
  ['d', 'top', 'dabc'],
] as const)('%s moved %s', (id, direction, expected) => {
  const move = rosterMoveFor(ids, id, direction)
  expect(move && reorderRoster(ids, id, move).join('')).toBe(expected)
})

test('a move beside itself or an unknown agent changes nothing', () => {
  expect(reorderRoster(ids, 'b', { after_id: 'b' })).toEqual(ids)
  expect(reorderRoster(ids, 'b', { before_id: 'x' })).toEqual(ids)
})

test('recent pages: one entry for each address, newest first, at most 30', () => {
  const visit = (entries: ReturnType<typeof addBrowserRecent>, url: string, title = '', at = 0) =>
    addBrowserRecent(entries, { url, title }, at)
  let entries = visit([], 'https://example.com/a')
  expect(entries).toEqual([{ url: 'https://example.com/a', title: 'example.com', visitedAt: 0 }])
  expect(visit(entries, 'https://user:secret@example.com/')).toBe(entries)
  expect(visit(entries, `https://example.com/${'x'.repeat(4096)}`)).toBe(entries)
  for (let index = 0; index < 30; index++) entries = visit(entries, `https://example.com/${index}`)
  expect(entries.map(({ url }) => url)).not.toContain('https://example.com/a')
  entries = visit(entries, 'https://example.com/3', ' Three ', 9)
  expect(entries).toHaveLength(30)
  expect(entries[0]).toEqual({ url: 'https://example.com/3', title: 'Three', visitedAt: 9 })
})

test('remote tabs keep their places, and new ones follow in their order', () => {
  const tabs = (text: string) => text.split('').map((targetId) => ({ targetId, title: '' }))
  expect(orderRemoteTabs(tabs('abc'), tabs('xcya'))).toEqual(tabs('acxy'))
})
