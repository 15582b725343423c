import { expect, test } from 'vitest'
import type { ToolActivityPart } from '#shared/records/message-part.ts'
import type { PresentedMessage } from '#ui/state/conversation/types.ts'
import { arrangeRows, createArrangement } from './arrange-rows.ts'
import { createArrivals } from './arrivals.ts'
import { createBlocks } from './blocks.ts'
import { createRowMemo } from './row-memo.ts'
import { groupTranscriptRows, type TranscriptRow } from './rows.ts'
import { createConversationClient } from '#ui/state/conversation/client.ts'
import { formatMessageTime, messageTimes } from './time-labels.ts'
import { summarizeTools } from './tool-summary.ts'
import { appToolDetail, repeatedPhrase, toolLineLabel, toolWording } from './tool-wording.ts'
import { toolWordingTable } from './tool-wording-table.ts'

type Part = NonNullable<PresentedMessage['parts']>[number]
type More = Partial<PresentedMessage>

let partCount = 0
const text = (words: string): Part => ({ id: `p${++partCount}`, type: 'text', text: words })
const tool = (id: string, more: Partial<ToolActivityPart> = {}): ToolActivityPart => ({
  id: `p${++partCount}`,
  type: 'tool_activity',
  tool_call_id: id,
  label: 'Read file',
  status: 'completed',
  ...more,
})
const source = (url: string, title?: string): Part => ({
  id: `p${++partCount}`,
  type: 'web_source',
  url,
  ...(title && { title }),
})
const run = (runId: string, summary: string): Part => ({
  id: `p${++partCount}`,
  type: 'workflow_run',
  run_id: runId,
  summary,
})
const says = (id: string, parts: Part[], more: More = {}): PresentedMessage => ({
  id,
  role: 'assistant',
  text: '',
  parts,
  ...more,
})
const asks = (id: string, more: More = {}): PresentedMessage => ({ id, role: 'user', text: 'Well?', ...more })

/** A row in a few characters: `text m2(Hello)`, `tools m1[a:completed b:running]`. */
function sketch(row: TranscriptRow): string {
  if (row.type === 'tools') return `tools[${row.tools.map((item) => `${item.tool_call_id}:${item.status}`).join(' ')}]`
  if (row.type === 'sources') return `sources[${row.sources.map(({ url, title }) => title ?? url).join(' ')}]`
  if (row.type === 'thread') return `thread[${row.thread.title}]`
  if (row.type === 'continuation') return `(${row.id})`
  const words = row.parts.map((part) => ('text' in part ? part.text : 'summary' in part ? part.summary : part.type))
  return [...words, ...(row.images ? ['+images'] : [])].join('|')
}

const thread = { kind: 'created', title: 'Measure' } as const
const picture = { images: [{ index: 0, filename: 'a.png', mime_type: 'image/png' as const }] }

test.each<[name: string, messages: PresentedMessage[], rows: string[], isWorking?: boolean]>([
  [
    'tools of two answers form one group',
    [says('1', [tool('a')]), says('2', [tool('b')])],
    ['tools[a:completed b:completed]', '(2)'],
  ],
  [
    'a question between them splits it',
    [says('1', [tool('a')]), asks('2'), says('3', [tool('b')])],
    ['tools[a:completed]', 'Well?', 'tools[b:completed]'],
  ],
  [
    'a text between them splits it',
    [says('1', [tool('a'), text('So'), tool('b')])],
    ['tools[a:completed]', 'So', 'tools[b:completed]'],
  ],
  [
    'a tool joins its group above the sources that came since',
    [says('1', [tool('a'), source('https://x.example'), tool('b')])],
    ['tools[a:completed b:completed]', 'sources[https://x.example]'],
  ],
  [
    'the sources of one run stand together, the latest title counts',
    [
      says('1', [source('https://x.example')], { run_id: 'r' }),
      says('2', [text('Hm')], { run_id: 'r' }),
      says('3', [source('https://x.example', 'X'), source('https://y.example')], { run_id: 'r' }),
    ],
    ['(1)', 'sources[X https://y.example]', 'Hm', '(3)'],
  ],
  [
    'a late status reaches the call in its place',
    [
      says('1', [tool('a', { status: 'unknown' }), tool('b')]),
      says('2', [tool('a', { status: 'failed' }), text('Hm')]),
    ],
    ['tools[a:failed b:completed]', '(2)', 'Hm'],
  ],
  [
    'but not beyond the next question',
    [says('1', [tool('a', { status: 'unknown' })]), asks('2'), says('3', [tool('a')])],
    ['tools[a:unknown]', 'Well?', 'tools[a:completed]'],
  ],
  [
    'a thread in the middle of a group splits it',
    [says('1', [tool('a'), tool('b', { thread }), tool('c')])],
    ['tools[a:completed]', 'thread[Measure]', 'tools[c:completed]'],
  ],
  [
    'a thread that becomes known late splits its group in place',
    [says('1', [tool('a', { status: 'unknown' }), tool('b')]), says('2', [tool('a', { thread })])],
    ['(1)', 'thread[Measure]', 'tools[b:completed]', '(2)'],
  ],
  [
    'a finished parent gives way to its children',
    [says('1', [tool('a'), tool('b', { parent_tool_call_id: 'a', label: 'Run code' })])],
    ['tools[b:completed]'],
  ],
  [
    'a running parent does so only when a child says the same',
    [
      says('1', [
        tool('a', { status: 'running' }),
        tool('b', { status: 'running', parent_tool_call_id: 'a' }),
        tool('c', { status: 'running' }),
        tool('d', { status: 'running', parent_tool_call_id: 'c', label: 'Run code' }),
      ]),
    ],
    ['tools[b:running c:running d:running]'],
  ],
  [
    'a workflow run shows once, with its latest words',
    [says('1', [run('r', 'Started')]), asks('2'), says('3', [run('r', 'Done')])],
    ['Done', 'Well?', '(3)'],
  ],
  [
    'images follow the last text',
    [says('1', [text('One'), text('Two'), tool('a')], picture)],
    ['One|Two|+images', 'tools[a:completed]'],
  ],
  ['or stand alone', [says('1', [tool('a')], picture)], ['tools[a:completed]', '+images']],
  [
    'unconfirmed tools at the end run while the agent works',
    [says('1', [tool('a', { status: 'unknown' }), text('So'), tool('b', { status: 'unknown' })])],
    ['tools[a:unknown]', 'So', 'tools[b:running]'],
    true,
  ],
  [
    'also when only a thread follows them',
    [
      says('1', [tool('a', { status: 'unknown' })]),
      says('2', [tool('b', { thread })], { created_at: '2026-06-14T10:00:00Z' }),
    ],
    ['tools[a:running]', '(2)', 'thread[Measure]'],
    true,
  ],
  [
    'an interrupted answer ends its group',
    [says('1', [tool('a')], { interrupted: true }), says('2', [tool('b')])],
    ['tools[a:completed]', 'tools[b:completed]'],
  ],
])('%s', (_name, messages, rows, isWorking) => {
  const grouped = groupTranscriptRows(messages, isWorking)
  expect(grouped.map(sketch)).toEqual(rows)
  const ids = grouped.map(({ id }) => id)
  expect(new Set(ids).size).toBe(ids.length)
  expect(ids).toEqual(expect.arrayContaining(messages.slice(0, 1).map(({ id }) => id)))
})

test('a memo touches only the row whose text streams, also before a queued question and while parts are revealed', () => {
  const memo = createRowMemo()
  const parts = [text('First'), tool('a'), text('Sec')]
  const messages = [asks('1'), says('2', parts), asks('3', { delivery: 'waiting' })]
  const before = memo(messages)
  const longer = says('2', [...parts.slice(0, 2), { ...parts[2]!, text: 'Second' } as Part])
  const after = memo([messages[0]!, longer, messages[2]!])
  expect(after.map((row, index) => row === before[index])).toEqual([true, true, true, false, true])
  expect(sketch(after[3]!)).toBe('Second')

  const polled = memo([messages[0]!, { ...longer }, { ...messages[2]! }])
  expect(polled.every((row, index) => row === after[index])).toBe(true)

  const answered = memo([messages[0]!, longer, messages[2]!, says('4', [text('Hi')])])
  expect(answered.slice(0, 5).every((row, index) => row === after[index])).toBe(true)
})

test('a conversation that changes at its ends has the rows of one that is read anew', () => {
  let seed = 7
  const upTo = (count: number) => (seed = (seed * 48_271) % 2_147_483_647) % count
  const partOf = [
    () => text(`Words ${upTo(3)}`),
    () => tool(`call${upTo(4)}`, { status: upTo(2) ? 'completed' : 'unknown', ...(upTo(4) === 0 && { thread }) }),
    () => tool(`call${upTo(4)}`, { parent_tool_call_id: `call${upTo(4)}` }),
    () => source(`https://a.test/${upTo(2)}`),
    () => run(`run${upTo(2)}`, `Step ${upTo(9)}`),
  ]
  let count = 0
  const anyMessage = (id = `m${++count}`): PresentedMessage => {
    const more = { run_id: `r${upTo(3)}`, interrupted: upTo(6) === 0, created_at: at(5, 14, count % 24) }
    if (upTo(3) === 0) return asks(id, more)
    return says(
      id,
      Array.from({ length: upTo(4) }, () => partOf[upTo(upTo(3) ? 3 : 5)]!()),
      more,
    )
  }
  for (let round = 0; round < 30; round++) {
    const [memo, arrange] = [createRowMemo(), createArrangement()]
    let messages = Array.from({ length: 6 }, () => anyMessage())
    for (let step = 0; step < 30; step++) {
      const change = upTo(5)
      if (change === 0) messages = messages.slice(0, -1)
      else if (change === 1) messages = [anyMessage(), ...messages]
      else if (change === 2) messages = [...messages.slice(0, -1), anyMessage(messages.at(-1)?.id)]
      else messages = [...messages, anyMessage()]
      const isWorking = upTo(2) === 0
      const rows = memo(messages, isWorking)
      const told = (all: readonly TranscriptRow[]) => all.map((row) => [row.id, row.time, sketch(row)])
      expect(told(rows)).toEqual(told(groupTranscriptRows(messages, isWorking)))
      expect(arrange(rows, null, Infinity)).toEqual(arrangeRows(rows, null))
    }
  }
})

test('a text stops being the one that streams when another follows it', () => {
  const memo = createRowMemo()
  const parts = [text('First'), tool('a')]
  const [before] = memo([says('1', parts, { streaming: true })])
  const [after] = memo([says('1', [...parts, text('Second')], { streaming: true })])
  expect(after).not.toBe(before)
})

test('the agent’s name stands once in each run, a sender’s once in a row', () => {
  const ada = { id: 'ada', name: 'Ada' }
  const bo = { id: 'bo', name: 'Bo' }
  const rows = groupTranscriptRows([
    asks('1', { sender: bo }),
    asks('2', { sender: bo }),
    says('3', [tool('a'), text('So')]),
    says('4', [text('Later')], { created_at: '2026-06-14T10:00:00Z' }),
    asks('optimistic:5'),
  ])
  const arranged = arrangeRows(rows, ada, 4)
  expect(arranged.filter(({ startsRun }) => startsRun).map(({ row }) => row.id)).toEqual(['3', '4'])
  expect(arranged.filter(({ isIncoming }) => isIncoming).map(({ row }) => row.id)).toEqual(['1', '2'])
  expect(arranged.filter(({ isRepeatedSender }) => isRepeatedSender).map(({ row }) => row.id)).toEqual(['2'])
  expect(arranged.map(({ arrival }) => arrival)).toEqual([null, null, null, null, 'arrive', 'send'])
})

test('only what comes after the opened conversation arrives', () => {
  const arrivals = createArrivals()
  const rows = (...ids: string[]) => ids.map((id) => ({ id }))
  expect(arrivals([], true)).toBe(Infinity)
  expect(arrivals(rows('a', 'b'), false)).toBe(2)
  expect(arrivals(rows('x', 'a', 'b', 'c'), false)).toBe(3)
  expect(arrivals(rows('other'), false)).toBe(1)
})

test('a row keeps its block while older pages and new rows come, and blocks near the end are never deferred', () => {
  const blocksOf = createBlocks()
  const rows = (from: number, to: number) =>
    arrangeRows(
      groupTranscriptRows(
        Array.from({ length: to - from }, (_, index) => ({ id: `m${from + index}`, role: 'assistant', text: 'x' })),
      ),
      null,
    )
  const sizes = (blocks: ReturnType<typeof blocksOf>) =>
    blocks.map(({ rows: { length }, isDeferred }) => [length, isDeferred])
  const first = blocksOf(rows(1000, 1080), true)
  expect(sizes(first)).toEqual([
    [48, true],
    [32, false],
  ])
  const older = blocksOf(rows(800, 1080), true)
  expect(sizes(older)).toEqual([
    [150, true],
    [50, true],
    [48, true],
    [32, false],
  ])
  expect(older[3]!.id).toBe(first[1]!.id)
  const newer = blocksOf(rows(800, 1200), true)
  expect(newer.slice(0, 3)).toEqual(older.slice(0, 3))
  expect(newer[3]!.id).toBe(first[1]!.id)
  expect(sizes(newer.slice(3))).toEqual([
    [150, false],
    [2, false],
  ])
})

test('a card that lands between two rows leaves them in their block', () => {
  const blocksOf = createBlocks()
  const blocks = (...messages: PresentedMessage[]) => blocksOf(arrangeRows(groupTranscriptRows(messages), null), true)
  const card = { id: 'c', type: 'card', summary: 'Fares' } as Part
  const [before] = blocks(says('1', [text('So')]), asks('2'))
  const after = blocks(says('1', [text('So')]), says('3', [card]), asks('2'))
  expect(after).toEqual([expect.objectContaining({ id: before!.id, hasCard: true, isDeferred: false })])
})

const today = new Date(2026, 5, 14, 12).getTime()
const at = (...parts: [month: number, day: number, hour: number, minute?: number]) =>
  new Date(2026, parts[0], parts[1], parts[2], parts[3] ?? 0).toISOString()

test('a time stands after half an hour and on a new day, never out of order', () => {
  const times = [
    at(5, 13, 9),
    at(5, 13, 9, 29),
    at(5, 13, 9, 59),
    'soon',
    at(5, 13, 9, 58),
    at(5, 13, 23, 59),
    at(5, 14, 0),
  ]
  const labelled = messageTimes(times.map((created_at) => ({ created_at }))).map((time) => time !== null)
  expect(labelled).toEqual([true, false, true, false, false, true, true])
})

test.each([
  { name: 'unasked', question: [] },
  {
    name: 'asked for',
    question: [{ id: 'q', role: 'user', text: '?', run_id: 'r', created_at: at(5, 14, 9) }] as const,
  },
])('the time above an answer that is $name does not move when it is complete', ({ question }) => {
  const conversation_id = 'main'
  const old = { id: 'a', role: 'assistant', text: 'Hi', run_id: 'old', created_at: at(0, 1, 9) } as const
  const client = createConversationClient({
    conversation_id,
    messages: [old, ...question],
    can_send: true,
    has_active_run: false,
  })
  const labelled = () => messageTimes(client.getCanonicalMessages()).map((time) => time !== null)
  client.event({ type: 'delta', conversation_id, run_id: 'r', seq: 1, delta_text: 'News' })
  const before = labelled()
  const message = { ...old, id: 'b', text: 'News', run_id: 'r', created_at: question[0]?.created_at ?? at(5, 14, 9) }
  client.event({ type: 'message', conversation_id, message })
  expect([before, before.at(-1)]).toEqual([labelled(), question.length === 0])
})

test.each([
  [at(5, 14, 9, 12), /^Today 0?9:12/],
  [at(5, 13, 23, 5), /^Yesterday (23|11):05/],
  [at(0, 3, 9), /^Jan 3 0?9:00/],
  [new Date(2025, 0, 3, 9).toISOString(), /^Jan 3, 2025 0?9:00/],
])('%s reads %s', (time, label) => {
  expect(formatMessageTime(time, today)).toMatch(label)
})

test('every known tool has real words', () => {
  const wordings = [...toolWordingTable.values()]
  expect(wordings).toHaveLength(99)
  expect(wordings.filter(({ one, many }) => many === `${one} # times`)).toHaveLength(50)
  expect(wordings.filter(({ named }) => named)).toHaveLength(22)
  for (const { now, many } of wordings) {
    expect(now).toMatch(/^\w+ing /)
    expect(many.split('#')).toHaveLength(2)
  }
})

test.each([
  ['Run command', 'ran a command', 'running a command', 'ran 3 commands'],
  ['Update GitHub', 'made a GitHub change', 'making a GitHub change', 'made 3 GitHub changes'],
  ['Check out repository', 'checked out a repository', 'checking out a repository', 'checked out 3 repositories'],
  ['Use Figma #2', 'used Figma #2', 'using Figma #2', 'used Figma #2 3 times'],
  ['Water plants', 'water plants', 'water plants', 'water plants ×3'],
])('%s: %s, %s, %s', (label, one, now, repeated) => {
  expect(toolWording(label)).toMatchObject({ one, now })
  expect(repeatedPhrase(toolWording(label), 3)).toBe(repeated)
})

test.each([
  ['running', 'Reading a file'],
  ['completed', 'Read a file'],
  ['failed', "Couldn't read file"],
  ['unknown', 'Read file'],
] as const)('a file that is %s: %s', (status, line) => {
  expect(toolLineLabel({ label: 'Read file', status })).toBe(line)
})

test.each([
  ['googlesheets read rows', 'Google Sheets', 'Google Sheets read rows'],
  ['sheets read rows', 'Google Sheets', 'sheets read rows'],
  ['read rows', undefined, 'read rows'],
])('in an app, %s of %s reads %s', (detail, app_name, shown) => {
  expect(appToolDetail({ label: 'Use app', detail, ...(app_name && { app_name }) })).toBe(shown)
})

const times = (count: number, label: string, more: Partial<ToolActivityPart> = {}) =>
  Array.from({ length: count }, (_, index) => tool(`${label}${index}`, { label, ...more }))

test.each<[ToolActivityPart[], string]>([
  [times(1, 'Read file', { detail: 'a.ts' }), 'Read a file'],
  [times(1, 'Run automation', { detail: 'Morning report' }), 'Ran an automation: Morning report'],
  [[...times(1, 'Run command'), ...times(3, 'Read file')], 'Read 3 files, ran a command'],
  [
    [...times(3, 'Read file'), ...times(2, 'Run command'), ...times(1, 'Search web')],
    'Read 3 files, ran 2 commands, and 1 more',
  ],
  [
    [...times(2, 'Read file'), ...times(1, 'Edit file'), ...times(1, 'Search web', { status: 'running' })],
    'Read 2 files and 1 more, searching the web…',
  ],
  [times(1, 'Search web', { status: 'running' }), 'Searching the web…'],
  [times(2, 'Run code', { status: 'unknown' }), '2 tool outcomes unconfirmed'],
])('a group is summed up: %#', (tools, summary) => {
  expect(summarizeTools(tools)).toBe(summary)
})
