import type { ChartPoint, ChartSpec } from '#shared/records/cards/chart.ts'
import { day, minutesAgo, month, shows, source, wave } from './card.ts'

const phones = 'Tern booking, phones'
const hourMs = 3_600_000

const days = (count: number, value: (index: number) => number | null): ChartPoint[] =>
  Array.from({ length: count }, (_, index) => [day(count - 1 - index), value(index)])

const bookings = [502, 548, 611, 640, 486, 494, 517, 538, 583, 652, 671, 522, 431, 412, 80]

const bookingsADay: ChartSpec = {
  kind: 'chart',
  source: source('PostHog', phones),
  heading: 'Phone bookings a day',
  subheading: 'Two weeks to today',
  x: { type: 'time', grain: 'day' },
  y: { unit: { kind: 'count' }, better: 'up' },
  series: [
    { name: 'Bookings', points: days(15, (index) => bookings[index]!), incomplete_from: day(0) },
    { name: 'Last year', role: 'comparison', points: days(15, (index) => 540 + wave(index, 60)) },
  ],
  annotations: [{ x: day(2), label: '24.6', kind: 'release', detail: 'The new fare picker' }],
}

const nowHour = Math.floor(Date.now() / hourMs) * hourMs
const hours = (count: number, point: (index: number) => [number, number, number]): ChartPoint[] =>
  Array.from({ length: count }, (_, index) => [
    new Date(nowHour - (count - 1 - index) * hourMs).toISOString(),
    ...point(index),
  ])

const cartToPayment: ChartSpec = {
  kind: 'chart',
  source: source('PostHog', phones),
  heading: 'Cart to payment, median',
  mark: 'line',
  x: { type: 'time', grain: 'hour' },
  y: { unit: { kind: 'duration', base: 's' }, better: 'down' },
  series: [
    {
      name: 'Phones',
      points: hours(96, (index) => {
        const median = (index < 48 ? 3.5 : 6.5) + wave(index, 40) / 100
        return [median, median - 0.6, median + 0.9]
      }),
    },
  ],
  thresholds: [{ value: 4, label: 'Goal 4 s', tone: 'warn' }],
  annotations: [{ x: new Date(nowHour - 47 * hourMs).toISOString(), label: '24.6', kind: 'release' }],
  headline: {
    value: 6.5,
    delta: { value: 3, kind: 'abs' },
    period: 'Since Tuesday',
    note: '3.5 s before release 24.6.',
  },
}

const routes = ['Kiel to Gothenburg', 'Rostock to Trelleborg', 'Sassnitz to Rønne', 'Gdynia to Karlskrona']
const smallRoutes = ['Travemünde to Helsinki', 'Ystad to Świnoujście']

const bookingsByRoute: ChartSpec = {
  kind: 'chart',
  source: source('PostHog', 'Tern booking'),
  heading: 'Phone bookings by route',
  parts: true,
  x: { type: 'time', grain: 'day' },
  y: { unit: { kind: 'count' } },
  series: [...routes, ...smallRoutes].map((name, rank) => ({
    name,
    points: days(7, (index) => Math.max(4, [212, 134, 81, 52, 30, 18][rank]! + wave(index + rank, 24 - rank * 3))),
  })),
}

const whyGuestsLeft: ChartSpec = {
  kind: 'chart',
  source: source('Google Sheets', 'Exit survey'),
  heading: 'Why phone guests left',
  parts: true,
  x: { type: 'category', label: 'Reason' },
  y: { unit: { kind: 'count' } },
  series: [
    {
      name: 'Guests',
      points: [
        ['The fares took too long', 212],
        ['No seat together', 96],
        ['Looked at prices only', 71],
        ['The card was refused', 38],
        ['Something else', 21],
      ],
    },
  ],
}

const carFares: ChartSpec = {
  kind: 'chart',
  source: source('Supabase', 'fares, next 30 days', 120),
  heading: 'What a car costs on each route',
  x: { type: 'category', label: 'Route' },
  y: { unit: { kind: 'currency', code: 'EUR' } },
  series: [
    {
      name: 'Our fare',
      points: [
        [routes[0]!, 129, 112, 151],
        [routes[1]!, 84, 71, 99],
        [routes[2]!, 62, 49, 66],
        [routes[3]!, 58, 52, 83],
      ],
    },
  ],
  thresholds: [{ value: 55, label: 'Break-even', tone: 'warn' }],
}

const carDeck: ChartSpec = {
  kind: 'chart',
  source: source('Supabase', 'sailings, Kiel to Gothenburg'),
  heading: 'How full the car deck is',
  matrix: {
    row_dim: { type: 'category', label: 'Departure' },
    col_dim: { type: 'time', grain: 'day', label: 'Day' },
    rows: ['7:00 AM', '1:30 PM', '7:00 PM', '11:30 PM'],
    cols: Array.from({ length: 7 }, (_, index) => day(3 - index)),
    unit: { kind: 'percent' },
    values: [
      [41, 38, 44, 52, 78, 91, 70],
      [56, 49, 51, 63, 88, 97, 93],
      [62, 58, 60, 71, 96, 99, 81],
      [22, 19, 24, 30, 57, 64, null],
    ],
  },
}

const timetableSize: ChartSpec = {
  kind: 'chart',
  source: source('PostHog', 'Tern booking'),
  heading: 'Bigger timetables load slower',
  x: { type: 'number', label: 'Size in MB' },
  y: { unit: { kind: 'duration', base: 's' }, label: 'Load time' },
  series: ['Phones', 'Computers'].map((name, device) => ({
    name,
    points: Array.from({ length: 70 }, (_, index): ChartPoint => {
      const size = Math.round((0.3 + index * 0.08 + Math.abs(wave(index, 20)) / 100) * 100) / 100
      return [size, Math.round((0.6 + size * (device ? 0.35 : 1.6) + Math.abs(wave(index + 3, 90)) / 100) * 100) / 100]
    }),
  })),
}

const refunds: ChartSpec = {
  kind: 'chart',
  source: source('Stripe', 'Refunds', 40),
  heading: 'Refunds last month',
  mark: 'number',
  x: { type: 'time', grain: 'month' },
  y: { unit: { kind: 'currency', code: 'EUR' }, better: 'down' },
  series: [
    {
      name: 'Refunds',
      points: [38_112, 41_930, 39_840, 47_510, 45_460, 45_043, 41_260].map((value, index) => [month(7 - index), value]),
    },
  ],
  headline: {
    value: 41_260,
    delta: { value: -8.4, kind: 'pct' },
    period: 'Last month',
    note: 'The month before: €45,043.',
  },
}

const seasonPlan: ChartSpec = {
  kind: 'chart',
  source: source('Google Sheets', 'Season plan'),
  heading: 'Bookings a week against the plan',
  mark: 'area',
  x: { type: 'time', grain: 'week' },
  y: { unit: { kind: 'count' } },
  series: [
    { name: 'Bookings', points: weeks(0, 12, (index) => 2900 + index * 95 + wave(index, 180)) },
    { name: 'Plan', role: 'target', points: weeks(0, 18, (index) => (index < 8 ? 3200 : 3900)) },
    { name: 'Forecast', role: 'forecast', points: weeks(12, 18, (index) => 4010 + (index - 12) * 110) },
  ],
  annotations: [{ x: day(30), x_end: day(24), label: 'Harbour strike', kind: 'incident' }],
}

function weeks(from: number, to: number, value: (index: number) => number): ChartPoint[] {
  return Array.from({ length: to - from }, (_, index) => [day((11 - index - from) * 7), value(index + from)])
}

const loadAndErrors: ChartSpec = {
  kind: 'chart',
  source: source('Grafana', 'booking-api'),
  heading: 'The booking server tonight',
  x: { type: 'time', grain: 'hour', timezone: 'Europe/Berlin' },
  y: { unit: { kind: 'bytes' } },
  series: [
    { name: 'Memory', points: hourly((index) => (1.2 + index * 0.03) * 1024 ** 3) },
    { name: 'Failed requests', unit: { kind: 'percent' }, points: hourly((index) => Math.abs(wave(index, 30)) / 10) },
  ],
}

function hourly(value: (index: number) => number): ChartPoint[] {
  return Array.from({ length: 24 }, (_, index) => [
    new Date(nowHour - (23 - index) * hourMs).toISOString(),
    value(index),
  ])
}

const answerTimes: ChartSpec = {
  kind: 'chart',
  source: source('Sentry', 'tern-booking, timetable'),
  heading: 'Every timetable call since midnight',
  x: { type: 'time', label: 'Time' },
  y: { unit: { kind: 'duration', base: 'ms' } },
  series: [
    {
      name: 'Answer time',
      points: Array.from({ length: 420 }, (_, index): ChartPoint => [
        minutesAgo(420 - index).replace(/\.\d+/, ''),
        Math.round(180 + Math.abs(wave(index, 160)) + (index % 37 === 0 ? 900 : 0)),
      ]),
    },
  ],
}

export const chartLines = [
  shows(
    '**Phones sell a quarter less since Tuesday.** Computers are fine.',
    'Phone bookings a day: 412 yesterday, a quarter under last year.',
    bookingsADay,
  ),
  shows(
    'The payment got slower on the same day.',
    'Cart to payment takes 6.5 s on phones, up from 3.5 s.',
    cartToPayment,
  ),
  shows('It hits every route.', 'Phone bookings by route, the last seven days.', bookingsByRoute),
  shows('I asked those who left.', 'Why phone guests left: the fares took too long for 212 of 438.', whyGuestsLeft),
  shows('Fares are not the reason.', 'What a car costs: €129 to Gothenburg, €58 to Karlskrona.', carFares),
  shows('The ships are full enough.', 'How full the car deck is, by departure and day.', carDeck),
  shows('The size of the timetable is.', 'Bigger timetables load slower, on phones above all.', timetableSize),
  shows('Refunds are calm.', 'Refunds last month: €41,260, 8.4% less than the month before.', refunds),
  shows('For the season we are still above the plan.', 'Bookings a week against the plan.', seasonPlan),
  shows('The server is well.', 'Memory and failed requests of the booking server.', loadAndErrors),
  shows('And these are all calls, one by one.', 'Answer times of the timetable since midnight.', answerTimes),
]
