import { expect, it } from 'vitest'
import type { ChartMatrix, ChartSpec } from '#shared/records/cards/chart.ts'
import { createCellWriter } from './draw/heat-chart.tsx'
import { placeThresholdLabel } from './draw/thresholds.tsx'
import { chooseHeadline, latestFigures } from './headline.ts'
import { chooseChartForm } from './model/choose-form.ts'
import { createKeyLabels } from './scale/axis-keys.ts'
import { formatChartValue } from './scale/chart-value.ts'
import { createChartTable } from './table.ts'

const spec: ChartSpec = {
  kind: 'chart',
  source: { tool: 'PostHog', url: 'https://posthog.example/', read_at: '2026-06-10T09:14:00Z' },
  heading: 'Bookings',
  x: { type: 'time', grain: 'day' },
  y: { unit: { kind: 'count' }, better: 'up' },
  series: [
    {
      name: 'Bookings',
      points: [
        ['2026-06-08', 500],
        ['2026-06-09', 412],
        ['2026-06-10', 80],
      ],
      incomplete_from: '2026-06-10',
    },
    { name: 'Last June', role: 'comparison', points: [['2026-06-09', 541]] },
  ],
  annotations: [{ x: '2026-06-09', label: '24.6', kind: 'release', detail: 'New picker' }],
}
const model = chooseChartForm(spec, 600)

it('leads with the latest complete value', () => {
  const { long } = createKeyLabels(['2026-06-08', '2026-06-09', '2026-06-10'], spec.x!)
  expect(chooseHeadline(spec, model, long)).toEqual({
    value: '412',
    delta: { dir: 'down', tone: 'bad', text: '24%' },
    period: 'Jun 9',
    note: 'Last June: 541.',
  })
})

it('names each number when there are several, or none that leads', () => {
  const { long } = createKeyLabels(['2026-06-08', '2026-06-09', '2026-06-10'], spec.x!)
  const [bookings, lastJune] = spec.series!
  const numbersOf = (series: ChartSpec['series']) => {
    const asked: ChartSpec = { ...spec, mark: 'number', series }
    const several = chooseChartForm(asked, 600)
    expect(chooseHeadline(asked, several, long)).toBeNull()
    return 'keys' in several && latestFigures(several, long).map(({ value, period, note }) => [value, period, note])
  }
  expect(numbersOf([bookings!, { ...bookings!, name: 'Visits' }])).toEqual([
    ['412', 'Bookings', 'Jun 9.'],
    ['412', 'Visits', 'Jun 9.'],
  ])
  expect(numbersOf([lastJune!])).toEqual([['541', 'Last June', 'Jun 9.']])
})

it('has all values in the table', () => {
  const table = createChartTable(spec, model, 'UTC')!
  expect(table.columns).toEqual(['Day', 'Bookings', 'Last June', 'Note'])
  expect([0, 1, 2].map(table.row)).toEqual([
    ['Jun 8', '500', '–', ''],
    ['Jun 9', '412', '541', '24.6 (New picker)'],
    ['Jun 10', '80', '–', 'incomplete'],
  ])
})

it('names the day of each dot as it was sent, wherever the reader is, and what happened then', () => {
  const dots: ChartSpec = { ...spec, mark: 'scatter' }
  for (const zone of ['America/New_York', 'Asia/Tokyo']) {
    const table = createChartTable(dots, chooseChartForm(dots, 600), zone)!
    expect([0, 1].map((index) => [table.row(index)[0], table.row(index).at(-1)])).toEqual([
      ['Jun 8', ''],
      ['Jun 9', '24.6 (New picker)'],
    ])
  }
})

it.each([
  [1_234_567, 'count', 'axis', '1.2M'],
  [1_234_567, 'count', 'full', '1,234,567'],
  [12.345, 'percent', 'readout', '12.3%'],
  [-1536, 'bytes', 'axis', '−1.5 KB'],
  [12.5, 'currency', 'readout', '$12.50'],
  [0.5, 'currency', 'axis', '$0.50'],
  [1_250_000, 'currency', 'axis', '$1.3M'],
] as const)('writes %d as %s at the %s', (value, kind, mode, text) => {
  const unit = kind === 'currency' ? { kind, code: 'USD' } : { kind }
  expect(formatChartValue(value, unit, { mode, decimals: mode === 'readout' ? 1 : 0 })).toBe(text)
})

it('puts the label of a goal where no value is', () => {
  const plot = { plotLeft: 30, plotRight: 600 }
  const crowd = [
    [590, 90],
    [590, 110],
  ] as const
  expect(placeThresholdLabel('Goal', 100, [], plot)).toEqual({ x: 600, y: 95, anchor: 'end' })
  expect(placeThresholdLabel('Goal', 100, crowd, plot)).toEqual({ x: 34, y: 95, anchor: 'start' })
  const everywhere = [...crowd, [40, 90], [40, 110]] as const
  expect(placeThresholdLabel('Goal', 100, everywhere, plot)).toEqual({ x: 600, y: 95, anchor: 'end' })
})

it.each([
  [[3, 1204], 60, ['3', '1,204']],
  [[900, 1677, 15_663, 999_600], 27, ['900', '1.7k', '16k', '1M']],
  [[0.42, -0.35, 1], 60, ['0.42', '−0.35', '1.00']],
  [[0.42, 0.17], 27, ['0.42', '0.17']],
  [[12.4, 80], 60, ['12', '80']],
])('writes the cells %j of a grid so that they fit and differ', (values, columnWidth, texts) => {
  const matrix: ChartMatrix = { rows: ['a'], cols: values.map(String), values: [values], unit: { kind: 'count' } }
  const range = { lowest: Math.min(...values), highest: Math.max(...values) }
  expect(values.map(createCellWriter({ matrix, ...range, columnWidth }))).toEqual(texts)
})
