import type { ChartSpec } from '#shared/records/cards/chart.ts'
import type { DataCardSpec } from '#shared/records/cards/index.ts'
import type { RecordsSpec } from '#shared/records/cards/records.ts'
import { day, shows, source } from './card.ts'

const noErrors: RecordsSpec = {
  kind: 'records',
  source: source('Sentry', 'tern-booking'),
  heading: 'New errors since 24.7',
  noun: { one: 'error', many: 'errors' },
  fields: [{ key: 'title', label: 'Title', type: 'text', role: 'title' }],
  records: [],
}

const refused: DataCardSpec = {
  kind: 'chart',
  source: source('Stripe', 'Payouts'),
  heading: 'Payouts this week',
  status: 'error',
  problem: {
    title: 'Stripe refused the request',
    detail: 'The key may read payments, not payouts.',
    tool_message: 'permission_error, 403',
  },
}

const outdated: RecordsSpec = {
  ...noErrors,
  source: source('Linear', 'Release 24.7', 3 * 1440),
  heading: 'Release 24.7',
  status: 'stale',
  noun: { one: 'issue', many: 'issues' },
  records: ['Seat map for tablets', 'Kronor on the receipt'].map((title) => ({ id: title, values: { title } })),
}

const noValues: ChartSpec = {
  kind: 'chart',
  source: source('PostHog', 'Tern booking'),
  heading: 'Bookings from 24.7',
  x: { type: 'time', grain: 'day' },
  y: { unit: { kind: 'count' } },
  series: [{ name: 'Bookings', points: [[day(0), null]] }],
}

const incomplete: ChartSpec = {
  kind: 'chart',
  source: source('Supabase', 'sailings today'),
  heading: 'Cars on board',
  status: 'partial',
  problem: { title: 'Two harbours are missing', detail: 'Rønne and Gdynia send theirs at noon.' },
  parts: true,
  x: { type: 'category', label: 'Harbour' },
  y: { unit: { kind: 'count' } },
  series: [
    {
      name: 'Cars',
      points: [
        ['Kiel', 812],
        ['Gothenburg', 604],
        ['Rostock', 301],
        ['Trelleborg', 187],
        ['Rønne', null],
        ['Gdynia', null],
      ],
    },
  ],
}

export const stateLines = [
  shows('Nothing new broke.', 'No new errors since 24.7.', noErrors),
  shows('I could not see the payouts.', 'Payouts could not be read.', refused),
  shows('This is three days old, so ask me again before you plan with it.', 'Release 24.7, two issues.', outdated),
  shows('Too early for numbers.', 'No bookings from 24.7 yet.', noValues),
  shows('The decks are filling.', '1,904 cars on board, two harbours are missing.', incomplete),
]
