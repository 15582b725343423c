import { expect, test, vi } from 'vitest'
import type { DeviceControlOperation } from '#ui/api/records.ts'
import { addBrowserRecent } from './browser-recents.ts'
import { createLocalThreadDraftStore, LocalThreadReadError, readLocalThreadResult } from './local-thread-draft.ts'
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

const waiting = 'Waiting for this computer. Keep qil control daemon running, then refresh.'

test.each([
  [
    { result_expired: true, result: { ok: false } },
    'This cached result expired. Refresh the local thread to read it again.',
  ],
  [{ state: 'failed', result: { ok: false, error: 'No such thread' } }, 'No such thread'],
  [{ state: 'queued', delivery: { message: 'Held for approval' } }, 'Held for approval'],
  [{ state: 'claimed', delivery: { message: 'Held for approval' } }, waiting],
  [{ state: 'queued' }, waiting],
  [
    { state: 'uncertain', provider: 'claude' },
    'Claude did not confirm this request. Inspect the thread before sending again.',
  ],
  [{ state: 'expired' }, 'This computer could not complete the request. Open Codex and refresh.'],
  [{ state: 'completed' }, 'The computer did not return a result.'],
])('%o has no result', (operation, message) => {
  expect(() => readLocalThreadResult({ id: 'op', ...operation } as DeviceControlOperation)).toThrow(message)
})

test('the result of a local thread', () => {
  const operation = { id: 'op', state: 'completed', action: 'threads.read', result: { ok: true, data: 1 } }
  expect(readLocalThreadResult(operation)).toBe(operation.result)
  const failed = { ...operation, result: { ok: false, error: 'Gone' } }
  expect(() => readLocalThreadResult(failed)).toThrow(LocalThreadReadError)
})

test('a local thread draft is saved in order, and never again after a save that failed', async () => {
  const saved: string[] = []
  const store = createLocalThreadDraftStore(null, async ({ text, busy }) => {
    await Promise.resolve()
    if (text === 'abc') throw new Error('disk full')
    saved.push(`${text}${busy}`)
  })
  for (const letter of 'ab') store.update((draft) => ({ ...draft, text: draft.text + letter, busy: true }))
  expect(store.getSnapshot().draft).toMatchObject({ text: 'ab', busy: true })
  await store.flush()
  expect(saved).toEqual(['afalse', 'abfalse'])
  for (const letter of 'cd') store.update((draft) => ({ ...draft, text: draft.text + letter }))
  await expect(store.flush()).rejects.toThrow('disk full')
  await vi.waitFor(() =>
    expect(store.getSnapshot().error).toBe('The request could not be saved. Reopen Quillmar before sending more work.'),
  )
  await store.close()
  expect(saved).toHaveLength(2)
  await expect(store.flush()).rejects.toThrow('This signed-in cache is closed.')
})
