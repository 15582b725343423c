import { expect, test } from 'vitest'
import { type AttentionDigest } from './digest.ts'
import { createInboxSummarizer, readInboxSummaryStream } from './inbox-summary.ts'
import { createRelevanceVerdicts } from './relevance-verdicts.ts'

const stream = (...events: readonly (object | string)[]) =>
  events.map((event) => `data: ${typeof event === 'string' ? event : JSON.stringify(event)}\n\n`).join('')
const delta = (text: string) => ({ type: 'response.output_text.delta', delta: text })
const completed = (...texts: string[]) => ({
  type: 'response.completed',
  response: { output: [{ content: texts.map((text) => ({ type: 'output_text', text })) }] },
})

test.each([
  ['the final text', stream(delta('Led'), completed('Ledger ', 'asks.')), 'Ledger asks.'],
  [
    'the pieces, when the end is empty',
    stream(delta('Ledger '), 'no json', delta('asks.'), completed()),
    'Ledger asks.',
  ],
  ['nothing without an end', stream(delta('Ledger asks.')), null],
  ['nothing of an answer that broke off', stream(delta('Led'), { type: 'response.incomplete' }, completed('x')), null],
  [
    'no marks',
    stream(completed('**Ledger** asks *you* about `tax_id` in [May](https://a.example).')),
    'Ledger asks you about tax_id in May.',
  ],
  ['an end without an empty line', stream(completed('Ledger asks.')).trimEnd(), 'Ledger asks.'],
])('a briefing gives %s', (_, text, result) => {
  expect(readInboxSummaryStream(text)).toBe(result)
})

const digest = (at: string): AttentionDigest => ({
  generatedAt: at,
  windowHours: 24,
  items: [
    { agentId: 'a', name: 'Ledger', unread: true, runningSubagents: 0, bucket: 'needs_you', reasons: ['Replied'], at },
  ],
  counts: { needs_you: 1, working: 0, done: 0, quiet: 0 },
})
const settled = () => new Promise((done) => setTimeout(done))

test('one request serves everybody who watches, and a failed one is repeated after five minutes', async () => {
  const answers = [stream({ type: 'response.failed' }), stream(completed('Ledger asks.'))]
  let [requests, now, told] = [0, 0, 0]
  const summarizer = createInboxSummarizer({
    organizationId: 'o',
    now: () => now,
    request: async () => ({ status: 200, headers: {}, body: new TextEncoder().encode(answers[requests++]) }) as never,
  })
  summarizer.subscribe(() => told++)
  const first = summarizer.watch(digest('1'))
  expect(summarizer.watch(digest('1'))).toBe(first)
  await settled()
  expect(summarizer.watch(digest('1'))).toBe(first)
  expect([first.source, requests, told]).toEqual(['heuristic', 1, 0])

  now = 300_000
  summarizer.watch(digest('1'))
  await settled()
  const second = summarizer.watch(digest('1'))
  expect([second, requests, told]).toEqual([{ text: 'Ledger asks.', source: 'model' }, 2, 1])
  expect(summarizer.watch(digest('1'))).toBe(second)
})

test('the first agent is told of although it has no news', () => {
  const summarizer = createInboxSummarizer({ organizationId: 'o', request: () => Promise.reject(new Error('Asked')) })
  const none = { ...digest('1'), items: [], counts: { needs_you: 0, working: 0, done: 0, quiet: 0 } }
  expect(summarizer.watch(none).text).toBe('No agents yet. Create one to see it here.')
  const quiet = { ...none, items: [{ ...digest('1').items[0]!, bucket: 'quiet' as const }] }
  expect(summarizer.watch(quiet).text).toBe('All quiet. Nothing new in the last 24 hours.')
})

test('the service is asked about a reply once in five minutes, and not at all while it does not judge', async () => {
  const asked: (readonly string[])[] = []
  const feedback: unknown[] = []
  let now = 0
  let answer = { enabled: true, verdicts: [{ agent_id: 'a', at: '2026-06-10T12:00:00.000Z', needs_you: false }] }
  const verdicts = createRelevanceVerdicts(
    {
      relevance: async (ids) => (asked.push(ids), answer),
      feedback: async (record) => feedback.push(record),
    },
    () => now,
  )
  const candidates = ['a', 'b'].map((agentId) => ({ agentId, at: '2026-06-10T12:00:00Z' }))
  verdicts.watch(candidates)
  verdicts.watch(candidates)
  await settled()
  const known = verdicts.watch(candidates)
  expect([...known.keys()]).toEqual(['a'])
  expect(verdicts.watch(candidates)).toBe(known)

  now = 300_000
  answer = { enabled: false, verdicts: [] }
  verdicts.watch(candidates)
  await settled()
  verdicts.watch([{ agentId: 'c', at: '2026-06-10T13:00:00Z' }])
  verdicts.feedback('a', 'x', 'opened')
  expect([asked, feedback]).toEqual([[['a', 'b'], ['b']], []])
  now = 600_000
  verdicts.feedback('a', 'x', 'opened')
  expect(feedback).toHaveLength(1)
})
