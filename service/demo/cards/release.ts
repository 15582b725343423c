import type { DiffSpec } from '#shared/records/cards/diff.ts'
import type { FunnelSpec } from '#shared/records/cards/funnel.ts'
import type { RunSpec } from '#shared/records/cards/run.ts'
import type { StackTraceSpec } from '#shared/records/cards/stack-trace.ts'
import { minutesAgo, shows, source } from './card.ts'

const funnel: FunnelSpec = {
  kind: 'funnel',
  source: source('PostHog', 'Tern booking, phones'),
  heading: 'From cart to ticket',
  window: 'within 1 hour',
  previous_period: 'The week before',
  steps: [
    { name: 'Open the cart', count: 2264, previous_count: 2310 },
    { name: 'See the fares', count: 1790, previous_count: 2241 },
    { name: 'Pick a seat', count: 1474, previous_count: 1842 },
    { name: 'Pay', count: 1338, previous_count: 1640 },
  ],
}

const funnelByPhone: FunnelSpec = {
  kind: 'funnel',
  source: source('PostHog', 'Tern booking, phones'),
  heading: 'From cart to ticket, by phone',
  steps: [
    { name: 'Open the cart', count: 2264 },
    { name: 'See the fares', count: 1790 },
    { name: 'Pick a seat', count: 1474 },
    { name: 'Pay', count: 1338 },
  ],
  breakdown: {
    property: 'Phone',
    groups: [
      { value: 'iPhone', counts: [1210, 1018, 861, 792] },
      { value: 'Android, new', counts: [688, 572, 466, 421] },
      { value: 'Android, 4 years or older', counts: [366, 140, 97, 85] },
    ],
  },
}

const stackTrace: StackTraceSpec = {
  kind: 'stacktrace',
  source: source('Sentry', 'tern-booking'),
  heading: 'Fares time out on slow phones',
  symbolicated: true,
  exception: {
    type: 'TimeoutError',
    message: 'The timetable took longer than 3 s',
    mechanism: 'onunhandledrejection',
  },
  occurrences: { events: 1284, users: 212, first_seen: minutesAgo(2 * 1440), last_seen: minutesAgo(9) },
  suspect_commit: {
    sha: '4be1d70',
    author: 'Ravi Lund',
    message: 'Load the season before the seat map',
    url: 'https://github.example/tern/booking/commit/4be1d70',
    at: minutesAgo(2 * 1440 + 192),
  },
  frames: [
    {
      file: 'src/fares/picker.ts',
      function: 'loadFares',
      line: 42,
      column: 24,
      in_app: true,
      url: 'https://github.example/tern/booking/blob/main/src/fares/picker.ts#L42',
      context: {
        start_line: 41,
        highlight: 42,
        lines: [
          'export async function loadFares(cart: Cart) {',
          '  const season = await timetable.season(cart.route);',
          '  return season.flatMap((day) => day.fares);',
          '}',
        ],
      },
    },
    { file: 'src/checkout/fare-picker.tsx', function: 'FarePicker', line: 18, column: 9, in_app: true },
    ...['renderWithHooks', 'updateFunctionComponent', 'beginWork', 'performUnitOfWork'].map((name, index) => ({
      file: 'node_modules/react-dom/cjs/react-dom.js',
      function: name,
      line: 5412 + index * 97,
      in_app: false,
    })),
    { file: 'node_modules/scheduler/cjs/scheduler.js', function: 'workLoop', line: 266, in_app: false },
  ],
  chained: [
    {
      type: 'AbortError',
      message: 'The phone closed the connection',
      frames: [{ file: 'src/http/client.ts', function: 'request', line: 77, column: 11, in_app: true }],
    },
    { type: 'NetworkChanged', message: '', frames: [] },
  ],
  breadcrumbs: [
    { time: minutesAgo(14), category: 'navigation', message: 'From / to /routes/kiel-gothenburg' },
    { time: minutesAgo(13.9), category: 'tap', message: 'Two adults, one car' },
    { time: minutesAgo(13.6), category: 'request', message: 'GET /cabins, 12 KB' },
    { time: minutesAgo(13.4), category: 'tap', message: 'Kiel to Gothenburg, 20 June' },
    { time: minutesAgo(13.3), category: 'request', message: 'GET /timetable/season, 4.1 MB' },
    { time: minutesAgo(13.2), category: 'network', message: 'The connection fell to 3G', level: 'warning' },
    { time: minutesAgo(13.1), category: 'request', message: 'Stopped after 3 s', level: 'error' },
  ],
}

const diff: DiffSpec = {
  kind: 'diff',
  source: source('GitHub', 'tern/booking #412'),
  heading: 'Ask for one sailing at a time',
  files: [
    {
      path: 'src/fares/picker.ts',
      status: 'modified',
      additions: 2,
      deletions: 2,
      hunks: [
        {
          old_start: 41,
          new_start: 41,
          lines: [
            [' ', 'export async function loadFares(cart: Cart) {'],
            ['-', '  const season = await timetable.season(cart.route);'],
            ['-', '  return season.flatMap((day) => day.fares);'],
            ['+', '  const sailing = await timetable.sailing(cart.sailingId);'],
            ['+', '  return sailing.fares;'],
            [' ', '}'],
          ],
        },
      ],
    },
    {
      path: 'tests/phone-checkout.test.ts',
      status: 'added',
      additions: 3,
      deletions: 0,
      hunks: [
        {
          old_start: 0,
          new_start: 1,
          lines: [
            ['+', "test('a phone asks for one sailing', async () => {"],
            ['+', '  expect(await callsOf(phone)).toHaveLength(1)'],
            ['+', '})'],
          ],
        },
      ],
    },
    {
      path: 'src/fares/sailing.ts',
      old_path: 'src/fares/season.ts',
      status: 'renamed',
      additions: 0,
      deletions: 0,
    },
    {
      path: 'package-lock.json',
      status: 'modified',
      additions: 1204,
      deletions: 988,
      unread_reason: 'It is written by the package manager',
    },
  ],
  comments: [
    {
      id: 'comment_1',
      path: 'src/fares/picker.ts',
      line: 42,
      side: 'new',
      severity: 'issue',
      body: 'Carts from last week have no sailing yet, so this throws for them. Ask for the next one on their route.',
      suggestion: '  const sailing = await nextSailing(cart);',
    },
  ],
}

const run: RunSpec = {
  kind: 'run',
  source: source('GitHub', 'tern/booking, checks', 3),
  heading: 'Checks for release 24.7',
  run: {
    id: 'run_24_7',
    name: 'Release check',
    status: 'failed',
    trigger: 'push',
    started_at: minutesAgo(8),
    commit: {
      sha: '9c41e7a',
      message: 'Ask for one sailing at a time',
      url: 'https://github.example/tern/booking/commit/9c41e7a',
    },
  },
  steps: [
    ...['Types', 'Format', 'Unit tests', 'Build', 'Pictures'].map((name, index) => ({
      id: `step_${index}`,
      name,
      status: 'passed' as const,
      duration_s: [31, 4, 62, 71, 16][index]!,
    })),
    {
      id: 'phone',
      name: 'Phone tests',
      status: 'failed',
      duration_s: 161,
      url: 'https://github.example/tern/booking/runs/7',
      children: [
        { id: 'phone_cart', name: 'Open the checkout', status: 'passed', duration_s: 38 },
        { id: 'phone_fares', name: 'Show fares', status: 'failed', duration_s: 123 },
        { id: 'phone_pay', name: 'Pay', status: 'skipped' },
      ],
      log_tail: {
        lines: [
          'a phone asks for one sailing',
          '  expected 1 call to timetable, got 92',
          '  at tests/phone-checkout.test.ts:19:31',
        ],
        highlight: [1],
      },
      inference: [{ text: 'Old code in the cache', evidence: 'The phone build was made before the fix was merged.' }],
    },
    { id: 'tablet', name: 'Tablet tests', status: 'running', started_at: minutesAgo(5.8) },
    { id: 'publish', name: 'Publish', status: 'queued' },
  ],
}

export const releaseLines = [
  shows('They leave where the fares load.', 'From cart to ticket: 59% get there.', funnel),
  shows('Old phones suffer most.', 'The funnel by phone: 23% of old ones get to the end.', funnelByPhone),
  shows('That step fails on slow phones.', 'TimeoutError in loadFares, 1,284 times.', stackTrace),
  shows('The fix is ready. Four lines matter, the rest is a lock file.', '4 files changed, 1 comment.', diff),
  shows(
    'Its checks are running. The phone test failed on an old build, so I’ll repeat it.',
    'Phone tests failed.',
    run,
  ),
]
