import { expect, test } from 'vitest'
import type { LocalThreadHistory } from '#ui/state/api/local-thread-records.ts'
import { mergeNewestPage, mergeOlderPage } from './transcript-merge.ts'

/** Messages as "id@turn"; a lone id has no turn. */
const page = (messages: string, more: Partial<LocalThreadHistory> = {}): LocalThreadHistory => ({
  thread: { id: 'native_1', provider: 'claude' },
  messages: messages.split(' ').map((each) => {
    const [id, turn] = each.split('@')
    return { id: id!, role: 'assistant', text: '', turn_id: turn ?? null }
  }),
  next_cursor: null,
  active_turn: null,
  ...more,
})
const idsOf = (history: LocalThreadHistory | null) => history?.messages.map(({ id }) => id).join(' ')

test.each([
  ['a shared turn keeps what is older', page('a@1 b@2 c@3'), page('b@2 c@3 d@4'), 'a b c d'],
  ['nothing shared replaces all', page('a@1 b@2'), page('x@8 y@9'), 'x y'],
  ['a turn that has only begun is shared', page('a@1', { active_turn: '2' }), page('b@2'), 'a b'],
  [
    'final messages take the place of passing ones',
    page('a@1 stream:1@2 stream:2@2', { active_turn: '2' }),
    page('a@1 b@3'),
    'a b',
  ],
  ['a turn that was taken back goes', page('a@1 b@2 c@3 d@4'), page('b@2 c@3 e@5'), 'a b c e'],
  ['a message without a turn stands for itself', page('a b'), page('b c'), 'a b c'],
  ['another thread', page('a@1'), page('a@1', { thread: { id: 'native_2', provider: 'claude' } }), 'a'],
])('the newest page: %s', (_, shown, newest, expected) => {
  expect(idsOf(mergeNewestPage(shown, newest))).toBe(expected)
})

test('an older page comes in front, unless the conversation has moved on', () => {
  const shown = page('c@3 d@4', { next_cursor: '2' })
  const merged = mergeOlderPage(shown, page('a@1 c@3', { next_cursor: '0' }), '2')
  expect([idsOf(merged), merged?.next_cursor]).toEqual(['a c d', '0'])
  expect(mergeOlderPage(shown, page('a@1'), '1')).toBe(shown)
})
