import { expect, test } from 'vitest'
import type { NativeCodexHistory } from '#shared/local-agents/records.ts'
import { mergeNewestNativePage, mergeOlderNativePage } from './native-history.ts'

const page = (ids: string, next: string | null, status = 'completed'): NativeCodexHistory => ({
  turns: ids.split('').map((id) => ({ id, status, items: [] })),
  next,
  active: false,
})
const idsOf = (history: NativeCodexHistory | null) => history?.turns.map(({ id }) => id).join('')

test('older turns stay while new ones come, and a page that no longer joins is dropped', () => {
  const first = mergeNewestNativePage(null, page('cd', 'before c'))
  expect(mergeNewestNativePage(first, page('cd', 'before c'))).toBe(first)

  const longer = mergeOlderNativePage(first, 'before c', page('abc', null))!
  expect([idsOf(longer), longer.next]).toEqual(['abcd', null])
  expect(mergeOlderNativePage(longer, 'before c', page('ab', null))).toBe(longer)

  const newer = mergeNewestNativePage(longer, page('de', 'before d'))
  expect([idsOf(newer), newer.next]).toEqual(['abcde', null])
  expect(newer.turns[3]).toBe(longer.turns[3])
  expect(mergeNewestNativePage(newer, page('e', 'before e', 'interrupted')).turns.at(-1)?.status).toBe('interrupted')

  // More has come than one page holds.
  expect(idsOf(mergeNewestNativePage(newer, page('xyz', 'before x')))).toBe('xyz')
})
