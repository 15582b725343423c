import { expect, test } from 'vitest'
import type { AgentThread, AgentThreadsPage } from '#ui/state/api/clients/threads.ts'
import { groupThreads, newestThread, threadRefreshInterval } from './cloud-groups.ts'
import { mergeRefreshedThreads } from './local-pages.ts'
import { wakeLabel } from './row-words.ts'

const page = (threads: readonly AgentThread[], more: Partial<AgentThreadsPage> = {}): AgentThreadsPage => ({
  threads,
  local_threads: [],
  local_next_cursor: null,
  local_scope_key: null,
  local_status_pending: false,
  local_activities: {},
  local_archived_count: 0,
  total_archived_count: null,
  ...more,
})

const threads: readonly AgentThread[] = [
  { id: 'a', group: 'done', updated_at: '2026-06-01T10:00:00Z' },
  { id: 'b', group: 'working', updated_at: '2026-06-01T12:00:00Z' },
  { id: 'a', group: 'working' },
  { id: 'c', group: 'done', updated_at: 'some day' },
  { id: 'd', group: 'done', older: true, snoozed_until: '2026-06-09T09:00:00Z' },
  { id: 'own', is_main: true },
  { id: 'other', group: 'done', updated_at: '2026-06-02T10:00:00Z' },
]

test('threads stand in runs of one group, each once and without the main conversation', () => {
  const { groups, older, snoozed } = groupThreads(page(threads, { main_thread_id: 'other' }))
  expect(groups.map(({ group, threads: rows }) => [group, ...rows.map(({ id }) => id)])).toEqual([
    ['done', 'a'],
    ['working', 'b'],
    ['done', 'c'],
  ])
  expect([older, snoozed].map((rows) => rows.map(({ id }) => id))).toEqual([['d'], ['d']])
  expect(newestThread(page(threads, { main_thread_id: 'other' }))?.id).toBe('b')
  expect(newestThread(page([{ id: 'own', is_main: true }]))).toBeNull()
})

test.each([
  ['new a b', 'new a b c d', 'comes in'],
  ['a c', 'a c d', 'is gone'],
  ['d a b', 'd a b c', 'has moved up'],
])('of many threads, the first page "%s" leaves "%s" where one %s', (first, expected) => {
  const pageOf = (ids: string) =>
    page(
      ids.split(' ').map((id) => ({ id })),
      { next_cursor: 'more' },
    )
  const { threads: merged } = mergeRefreshedThreads(pageOf('a b c d'), pageOf(first))
  expect(merged.map(({ id }) => id).join(' ')).toBe(expected)
})

test('what runs is looked at more often', () => {
  expect([
    threadRefreshInterval(null),
    threadRefreshInterval(page(threads)),
    threadRefreshInterval(page(threads, { selected_thread: { id: 'x', has_active_run: true } })),
    threadRefreshInterval(page([], { local_activities: { x: { status: 'waiting' } } })),
    threadRefreshInterval(page([], { local_status_pending: true })),
  ]).toEqual([30_000, 30_000, 10_000, 10_000, 3000])
})

test('a snoozed thread says when it comes back', () => {
  const now = new Date(2026, 5, 3, 22).getTime()
  const inDays = (days: number) => wakeLabel(new Date(2026, 5, 3 + days, 9, 5).toISOString(), now)
  expect(inDays(0)).toMatch(/9:05/)
  expect([inDays(1), inDays(2), inDays(9)]).toEqual(['Tomorrow', 'Fri', 'Jun 12'])
  expect(wakeLabel('soon', now)).toBeNull()
})
