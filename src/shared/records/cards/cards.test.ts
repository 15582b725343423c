import { describe, expect, test } from 'vitest'
import { changedCopy } from '../changed-copy.ts'
import { diffLines } from './diff.ts'
import { validateCardSpec } from './index.ts'

const at = '2026-03-01T09:30:00Z'
const link = 'https://tools.example/item'
const head = {
  source: { tool: 'Tracker', path: 'board/open', url: link, read_at: at, tool_call_id: 'call_1' },
  heading: 'Heading',
  subheading: 'Subheading',
  status: 'partial',
  problem: { title: 'Slow', detail: 'The tool was slow', tool_message: 'timeout', action: 'Try again' },
  inference: [{ text: 'Rising', evidence: 'Last three points', tone: 'warn' }],
  truncation: { shown: 2, total: null, noun: 'rows', reason: 'Too many', action: 'Open all' },
  footnote: 'Footnote',
}

const chart = {
  ...head,
  kind: 'chart',
  mark: 'line',
  parts: false,
  orientation: 'vertical',
  x: { type: 'time', grain: 'day', label: 'Day', timezone: 'Europe/Lisbon' },
  y: { unit: { kind: 'count' }, scale: 'linear', min: 0, max: 10, label: 'Errors', better: 'down' },
  series: [
    {
      name: 'Errors',
      role: 'primary',
      points: [
        ['2026-02-27', 5],
        ['2026-02-28', null, 1, 9],
      ],
      unit: { kind: 'percent' },
      incomplete_from: '2026-02-28',
    },
    { name: 'Forecast', role: 'forecast', points: [['2026-02-28', 6, 6, 7]] },
  ],
  annotations: [{ x: '2026-02-27', x_end: '2026-02', label: 'Release', kind: 'release', detail: '1.2' }],
  thresholds: [{ value: 8, label: 'Limit', tone: 'bad' }],
  headline: {
    value: 5,
    unit: { kind: 'count' },
    delta: { value: -2, kind: 'abs' },
    period: 'Last week',
    note: 'Fewer',
  },
}

const matrix = {
  ...head,
  kind: 'chart',
  mark: 'heatmap',
  matrix: {
    rows: ['Mon', 'Tue'],
    cols: [0, 1],
    col_dim: { type: 'number' },
    values: [
      [1, null],
      [2, 3],
    ],
    unit: { kind: 'count' },
  },
}

const diff = {
  ...head,
  kind: 'diff',
  files: [
    {
      path: 'src/b.ts',
      old_path: 'src/a.ts',
      status: 'renamed',
      additions: 1,
      deletions: 1,
      language: 'ts',
      hunks: [
        {
          old_start: 10,
          new_start: 10,
          lines: [
            [' ', 'a'],
            ['-', 'b'],
            ['+', ''],
            ['+', 'c'],
          ],
        },
      ],
    },
    { path: 'logo.png', status: 'binary', additions: 0, deletions: 0, unread_reason: 'Not text' },
  ],
  comments: [{ id: 'c1', path: 'src/b.ts', line: 12, side: 'new', body: 'Why?', severity: 'nit', suggestion: 'd' }],
}

const funnel = {
  ...head,
  kind: 'funnel',
  window: '7 days',
  steps: [
    { name: 'Visit', count: 100, previous_count: 90 },
    { name: 'Sign up', count: 100, previous_count: 40 },
  ],
  previous_period: 'The week before',
}

const split = {
  ...head,
  kind: 'funnel',
  steps: [
    { name: 'Visit', count: 100 },
    { name: 'Sign up', count: 40 },
  ],
  breakdown: { property: 'Country', groups: [{ value: 'PT', counts: [60, 20] }] },
}

const step = { id: 's1', name: 'Build', status: 'failed' }
const run = {
  ...head,
  kind: 'run',
  run: {
    id: 'r1',
    name: 'CI',
    status: 'failed',
    started_at: at,
    duration_s: 1.5,
    trigger: 'push',
    commit: { sha: 'abc', message: 'Fix', url: link },
  },
  steps: [
    {
      ...step,
      started_at: at,
      duration_s: 0,
      url: link,
      children: [{ id: 's2', name: 'Compile', status: 'passed', children: [{ ...step, id: 's3' }] }],
      log_tail: { lines: ['', 'error'], highlight: [1] },
      inference: [{ text: 'Flaky', evidence: 'Passed before' }],
    },
  ],
}

const frame = {
  file: 'src/a.ts',
  function: 'main',
  line: 3,
  column: 0,
  in_app: true,
  context: { start_line: 2, lines: ['a', ''], highlight: 3 },
  url: link,
}
const stacktrace = {
  ...head,
  kind: 'stacktrace',
  symbolicated: true,
  exception: { type: 'TypeError', message: '', mechanism: 'onerror' },
  frames: [frame],
  chained: [{ type: 'Error', message: 'Inner', frames: [frame] }],
  breadcrumbs: [{ time: at, category: 'http', message: 'GET /', level: 'info' }],
  suspect_commit: { sha: 'abc', author: 'Ada', message: 'Break it', url: link, at },
  occurrences: { events: 3, users: 2, first_seen: at, last_seen: at },
}

const proofPath = '/api/v1/organizations/org_1/agents/agent_1/orlet/library/art_1/download'
const records = {
  ...head,
  kind: 'records',
  noun: { one: 'issue', many: 'issues' },
  layout: 'table',
  width: 'full',
  group_order: ['Open', 'Done'],
  evidence: { language: 'sql', text: 'select 1', duration_ms: 2 },
  fields: [
    { key: 'constructor', label: 'Title', type: 'text', role: 'title', priority: 1 },
    { key: 'cost', label: 'Cost', type: 'number', unit: { kind: 'currency', code: 'EUR' } },
    { key: 'state', label: 'State', type: 'status' },
    { key: 'due', label: 'Due', type: 'date' },
    { key: 'who', label: 'Who', type: 'person' },
    { key: 'tags', label: 'Tags', type: 'labels' },
    { key: 'size', label: 'Size', type: 'diff_size' },
    { key: 'trend', label: 'Trend', type: 'sparkline' },
    { key: 'done', label: 'Done', type: 'progress' },
    { key: 'page', label: 'Page', type: 'url' },
    { key: 'raw', label: 'Raw', type: 'json' },
    { key: 'seen', label: 'Seen', type: 'relative_time' },
    { key: 'open', label: 'Open', type: 'boolean' },
  ],
  records: [
    {
      id: 'i1',
      url: link,
      values: {
        constructor: '',
        cost: 2,
        state: { status: 'Open', tone: 'good', detail: 'Now' },
        due: '2024-02-29',
        who: { person: 'Ada', avatar_url: link },
        tags: { labels: [{ name: 'bug' }] },
        size: { added: 1, removed: 0 },
        trend: { values: [1, null] },
        done: { done: 0, total: 3 },
        page: { url: link, text: 'Page' },
        raw: [1],
        seen: at,
        open: false,
      },
      signals: [{ text: 'Late', tone: 'warn' }],
      inference: [{ text: 'Old', evidence: 'Due date', why: 'open' }],
      related: [{ relation: 'blocks', title: 'Other', id: 'i9', url: link, status: { status: 'Done', tone: 'good' } }],
      proof: [{ url: proofPath, caption: 'Before', video: proofPath.replace('orlet', 'brannek') }],
      changed_since_read: true,
    },
    { id: 'i2', values: { constructor: null, cost: null }, unknown: 'kept' },
  ],
  order: { by: 'constructor', direction: 'asc', description: 'By title' },
  select: 'multiple',
  actions: [{ id: 'close', label: 'Close', kind: 'ask', needs_selection: true }],
  unknown: 'kept',
}

const emptyChart = { kind: 'chart', source: head.source, heading: 'None', status: 'empty' }
const valid: Record<string, { kind: string }> = {
  chart,
  matrix,
  emptyChart,
  diff,
  funnel,
  split,
  run,
  stacktrace,
  records,
}

test.each(Object.entries(valid))('accepts a full %s card and gives it back itself', (_, spec) => {
  expect(validateCardSpec(spec.kind, spec)).toBe(spec)
})

test.each(['constructor', '__proto__', 'form', null, 'diff'])('refuses a chart as a card of kind %s', (kind) => {
  expect(validateCardSpec(kind, chart)).toBeNull()
})

type Change = [path: string, value?: unknown]
const manySteps = Array.from({ length: 5 }, (_, top) => ({
  ...step,
  id: `${top}`,
  children: Array.from({ length: 40 }, (_, inner) => ({ ...step, id: `${top}.${inner}` })),
}))

const refused: Record<string, Change[]> = {
  chart: [
    ['unknown', 1],
    ['source.unknown', 1],
    ['source.url', 'http://tools.example'],
    ['source.read_at', '2026-03-01'],
    ['heading', ' '],
    ['heading', '😀'.repeat(201)],
    ['subheading', null],
    ['truncation.total'],
    ['x'],
    ['y'],
    ['x.type', 'category'],
    ['x.type', 'number'],
    ['x.timezone', 'a/b/c/d'],
    ['y.min', 10],
    ['y.unit.kind', 'percent'],
    ['parts', true],
    ['series.0.points.0', ['2026-02-27', 5, 6, 9]],
    ['series.0.points.0', ['2026-02-28', 5]],
    ['series.0.points.0', ['2026-02-30', 5]],
    ['series.0.points.0', ['2026-02-27', 5, 4]],
    ['series.0.points', []],
    ['series.0.incomplete_from', '2026-02-26'],
    ['series.1.name', 'Errors'],
    ['series', []],
    ['annotations.0.x', 5],
    ['matrix', matrix.matrix],
    ['mark', 'heatmap'],
    ['status', 'empty'],
  ],
  matrix: [
    ['matrix.values.0', [1]],
    ['matrix.values', [[1, 2]]],
    ['matrix.cols', ['a', 'b']],
    ['series', []],
    ['status', 'error'],
  ],
  emptyChart: [['status'], ['status', 'ok'], ['status', 'error']],
  diff: [
    ['files.0.old_path'],
    ['files.0.status', 'modified'],
    ['files.1.old_path', 'a'],
    ['files.1.hunks', diff.files[0]!.hunks],
    ['files.0.hunks.0.lines.0', ['*', 'a']],
    ['files.0.hunks.0.lines', []],
    ['files.1.path', 'src/b.ts'],
    ['files', []],
    ['comments.0.line', 13],
    ['comments.0.side', 'old'],
    ['comments.0.path', 'constructor'],
    ['comments', [diff.comments[0], diff.comments[0]]],
  ],
  funnel: [
    ['steps.1.count', 120],
    ['steps.1.previous_count'],
    ['steps.1.previous_count', 91],
    ['steps', [funnel.steps[0]]],
    ['previous_period'],
    ['breakdown', split.breakdown],
  ],
  split: [
    ['previous_period', 'Before'],
    ['breakdown.groups.0.counts', [60]],
    ['breakdown.groups.0.counts', [20, 60]],
    ['breakdown.groups', []],
    ['breakdown.groups', [split.breakdown.groups[0], split.breakdown.groups[0]]],
  ],
  run: [
    ['run.status', 'passed'],
    ['run.status', 'running'],
    ['run.commit.message'],
    ['steps.0.status', 'passed'],
    ['steps.0.children.0.children.0.children', []],
    ['steps.0.children.0.id', 's3'],
    ['steps.0.log_tail.highlight', [2]],
    ['steps.0.log_tail.highlight', [1, 1]],
    ['steps.0.log_tail.lines', []],
    ['steps', manySteps],
  ],
  stacktrace: [
    ['symbolicated', false],
    ['frames.0.in_app'],
    ['chained.0.frames.0.in_app'],
    ['frames.0.context.highlight', 4],
    ['frames.0.context.start_line', 0],
    ['frames', []],
    ['breadcrumbs.0.level', 'fatal'],
  ],
  records: [
    ['fields.1.key', 'constructor'],
    ['fields', []],
    ['fields.0.unit', { kind: 'count' }],
    ['fields.0.priority', 10],
    ['records.0.values.toString', 'x'],
    ['records.0.values.due', '2023-02-30'],
    ['records.0.values.done', { done: 0, total: 0 }],
    ['records.0.values.done', { done: 5, total: 3 }],
    ['records.0.values.raw', 'text'],
    ['records.0.values.state', { status: 'Open' }],
    ['records.1.id', 'i1'],
    ['records.0.proof.0.url', `https://app.example${proofPath}`],
    ['records.0.proof.0.url', `${proofPath}/../../other`],
    ['order.by', 'toString'],
    ['actions', []],
    ['actions.0.kind', 'write'],
    ['select'],
    ['truncation.total'],
  ],
}

describe.each(Object.entries(refused))('refuses a %s card with one change', (name, changes) => {
  test.each(changes)('%s: %j', (path, value) => {
    const spec = changedCopy(valid[name]!, path, value)
    expect(validateCardSpec(spec.kind, spec)).toBeNull()
  })
})

const accepted: [name: string, change: Change][] = [
  ['chart', ['heading', '😀'.repeat(200)]],
  ['chart', ['status']],
  ['records', ['records', []]],
  ['records', ['status', 'error']],
  ['records', ['problem']],
  ['run', ['run.status', 'cancelled']],
]
test.each(accepted)('accepts a %s card with %j', (name, [path, value]) => {
  const spec = changedCopy(valid[name]!, path, value)
  expect(validateCardSpec(spec.kind, spec)).toBe(spec)
})

test('checks repeated positions and signs by axis, scale and role', () => {
  const source = head.source
  const chartOf = (x: object, y: object, line: object, more: object = {}) =>
    validateCardSpec('chart', {
      kind: 'chart',
      source,
      heading: 'H',
      x,
      y: { unit: { kind: 'count' }, ...y },
      series: [{ name: 'S', ...line }],
      ...more,
    }) !== null
  const twice = (x: unknown) => ({
    points: [
      [x, 1],
      [x, 2],
    ],
  })
  expect(chartOf({ type: 'category' }, {}, twice('a'))).toBe(false)
  expect(chartOf({ type: 'time' }, {}, twice(at))).toBe(true)
  expect(chartOf({ type: 'number' }, {}, twice(1))).toBe(true)
  expect(chartOf({ type: 'number' }, { scale: 'log' }, { points: [[1, 0]] })).toBe(false)
  expect(chartOf({ type: 'number' }, {}, { points: [[1, -1]] }, { parts: true })).toBe(false)
  expect(chartOf({ type: 'number' }, {}, { points: [[1, -1]], role: 'forecast' }, { parts: true })).toBe(true)
  expect(chartOf({ type: 'category' }, {}, { points: [['a', null]] }, { status: 'empty' })).toBe(true)
})

test('numbers the lines of a hunk on both sides', () => {
  const hunk = {
    old_start: 5,
    new_start: 7,
    lines: [
      [' ', 'a'],
      ['-', 'b'],
      ['+', 'c'],
      [' ', 'd'],
    ],
  }
  expect(diffLines(hunk as Parameters<typeof diffLines>[0]).map((line) => [line.old, line.new])).toEqual([
    [5, 7],
    [6, null],
    [null, 8],
    [7, 9],
  ])
})
