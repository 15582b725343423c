import { expect, test } from 'vitest'
import type { AgentSummary } from '#ui/state/api/records.ts'
import type { ActivityRow } from '#ui/state/cache/rows.ts'
import type { ConversationRecord } from '#ui/state/conversation/types.ts'
import { type AttentionContext, type AttentionItem, classifyAgentAttention, clipAttentionSnippet } from './attention.ts'
import { attentionDigestKey, buildAttentionDigest, relevanceCandidates } from './digest.ts'
import { heuristicInboxSummary } from './digest-wording.ts'

const now = Date.parse('2026-06-10T12:00:00Z')
const ago = (minutes: number) => new Date(now - minutes * 60_000).toISOString()
const agentOf = (changes: Partial<AgentSummary>): AgentSummary => ({
  id: 'a',
  name: 'Ada',
  status: 'active',
  ...changes,
})
const running = { conversation_id: 'main', messages: [], has_active_run: true, can_send: true } as ConversationRecord
const unread = { id: 'a', latestMessageId: '2', readMessageId: '1' } as unknown as ActivityRow

interface Case extends Partial<AttentionContext> {
  agent?: Partial<AgentSummary>
  main?: ConversationRecord
  activity?: ActivityRow
  helpers?: number
}

const classify = ({ agent = {}, main, activity, helpers = 0, ...context }: Case) =>
  classifyAgentAttention(agentOf(agent), main, activity, helpers, { now, ...context })

const asked = { attention: 'question', last_reply_at: ago(11) } as const
const failed = { attention: 'run_failed', last_reply_at: ago(11) } as const
const replied = { last_reply_at: ago(11) }

test.each<[string, Case, AttentionItem['bucket'], string[]]>([
  ['an archived agent', { agent: { status: 'archived' }, activity: unread }, 'quiet', ['Archived']],
  ['a draft', { agent: { status: 'new' } }, 'quiet', ['Draft']],
  ['a question in a run', { agent: asked, main: running }, 'needs_you', ['Asked you a question', 'Working now']],
  ['an unread reply', { agent: replied, activity: unread }, 'needs_you', ['Replied 11m ago, unread']],
  ['news', { agent: { has_unread_updates: true } }, 'needs_you', ['New updates']],
  ['helpers', { helpers: 2 }, 'working', ['2 subagents running']],
  ['a setup', { agent: { provisioning: { status: 'provisioning' } } }, 'quiet', ['Setting up']],
  ['a reply that was read', { agent: replied }, 'done', ['Finished 11m ago']],
  ['an old reply', { agent: { last_reply_at: ago(25 * 60) } }, 'quiet', ['Last active 1d ago']],
  ['nothing', {}, 'quiet', ['Nothing new today']],
  [
    'a question put aside',
    { agent: asked, dismissed: { a: { at: ago(11), attention: 'question' } } },
    'done',
    ['Finished 11m ago'],
  ],
  [
    'a failure put aside',
    { agent: failed, dismissed: { a: { at: ago(11), attention: 'run_failed' } } },
    'quiet',
    ['Last run failed'],
  ],
  [
    'a run that failed after its reply was put aside',
    { agent: failed, dismissed: { a: { at: ago(11), attention: null } } },
    'needs_you',
    ['Last run failed'],
  ],
  [
    'a newer reply than the one put aside',
    { agent: replied, activity: unread, dismissed: { a: { at: ago(30), attention: null } } },
    'needs_you',
    ['Replied 11m ago, unread'],
  ],
  [
    'a reply that needs no answer',
    { agent: replied, activity: unread, relevance: new Map([['a', { at: ago(11), needsYou: false }]]) },
    'done',
    ['No action needed'],
  ],
  [
    'a verdict on an older reply',
    { agent: replied, activity: unread, relevance: new Map([['a', { at: ago(30), needsYou: false }]]) },
    'needs_you',
    ['Replied 11m ago, unread'],
  ],
])('%s', (_, changes, bucket, reasons) => {
  expect(classify(changes)).toMatchObject({ bucket, reasons })
})

const digestOf = (agents: readonly (Partial<AgentSummary> & { helpers?: number })[]) =>
  buildAttentionDigest({
    now,
    roster: agents.map((agent, index) => ({
      id: String(index),
      agent: agentOf({ id: String(index), ...agent }),
    })) as never,
    mains: new Map(),
    running: (id) => agents[Number(id)]?.helpers ?? 0,
  })

test('those who need the person come first, the newest on top, and namesakes in order', () => {
  const { items, counts } = digestOf([
    { name: 'Bob' },
    { name: 'Ann' },
    { name: 'Old', has_unread_updates: true, last_reply_at: ago(50) },
    { name: 'New', has_unread_updates: true, last_reply_at: ago(5) },
    { name: 'Busy', helpers: 1 },
  ])
  expect(items.map(({ name }) => name)).toEqual(['New', 'Old', 'Busy', 'Ann', 'Bob'])
  expect(counts).toEqual({ needs_you: 2, working: 1, done: 0, quiet: 2 })
  expect(relevanceCandidates(digestOf([asked, { has_unread_updates: true, last_reply_at: ago(5) }]))).toEqual([
    { agentId: '1', at: ago(5) },
  ])
})

test('the briefing is out of date when a question becomes an approval, not when a run goes on', () => {
  const key = (agent: Partial<AgentSummary>) => attentionDigestKey(digestOf([agent]))
  expect(key(asked)).not.toBe(key({ ...asked, attention: 'approval' }))
  const busy = (updated_at: string) => attentionDigestKey(digestOf([{ helpers: 1, updated_at }]))
  expect(busy(ago(1))).toBe(busy(ago(2)))
})

const updates = (name: string) => ({ name, has_unread_updates: true })
test.each([
  [[], 'No agents yet. Create one to see it here.'],
  [[{}], 'All quiet. Nothing new in the last 24 hours.'],
  [['A', 'B', 'C', 'D'].map(updates), 'A, B and 2 more have updates.'],
  [[{ name: 'A', helpers: 1 }, replied], 'Nothing needs you. A is working. 1 finished today.'],
  [[replied, replied], 'Nothing needs you. 2 agents finished today.'],
  [
    [
      { name: 'A', attention: 'setup_failed' as const },
      { name: 'B', attention: 'run_failed' as const },
      { name: 'C', attention: 'approval' as const },
      { name: 'D', attention: 'question' as const },
      updates('E'),
      { helpers: 1 },
    ],
    'A failed setup. B hit an error. C wants your approval. 2 more need you. 1 is still working.',
  ],
])('the briefing without a model: %#', (agents, text) => {
  expect(heuristicInboxSummary(digestOf(agents))).toBe(text)
})

test('a long message is cut between two words', () => {
  const words = `${'word '.repeat(300)}end`
  const cut = clipAttentionSnippet(words)
  expect(cut.length).toBeLessThanOrEqual(1201)
  expect(cut.endsWith('word…')).toBe(true)
  expect(clipAttentionSnippet('x'.repeat(2000))).toHaveLength(1201)
})
