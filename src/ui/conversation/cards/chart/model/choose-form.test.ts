import { describe, expect, it } from 'vitest'
import { type ChartPoint, type ChartSpec, validateChartSpec } from '#shared/records/cards/chart.ts'
import { layOutChart } from '../scale/layout.ts'
import type { ScatterModel, SeriesModel } from '../types.ts'
import { chooseChartForm } from './choose-form.ts'

const head = {
  kind: 'chart',
  source: { tool: 'PostHog', url: 'https://posthog.example/', read_at: '2026-06-10T09:14:00Z' },
  heading: 'Bookings',
} as const

const day = (index: number) => new Date(Date.UTC(2026, 0, 1 + index)).toISOString().slice(0, 10)
const days = (count: number, value = (index: number): number | null => index + 1): ChartPoint[] =>
  Array.from({ length: count }, (_, index) => [day(index), value(index)])

/** Only what an agent may send. */
function chart(members: Partial<ChartSpec>): ChartSpec {
  const spec = validateChartSpec({ ...head, y: { unit: { kind: 'count' } }, ...members })
  if (!spec) throw new Error('The example is invalid')
  return spec
}

const daily = { type: 'time', grain: 'day' } as const
const series = (count: number, points = days(7)) =>
  Array.from({ length: count }, (_, index) => ({
    name: `Series ${index}`,
    points: points.map(([x, y]): ChartPoint => [x, y === null ? null : y * (index + 1)]),
  }))
const matrix = (columns: number) => ({
  rows: ['a', 'a'],
  cols: Array.from({ length: columns }, () => 'c'),
  values: [0, 1].map(() => Array.from({ length: columns }, (_, index) => index)),
  unit: { kind: 'count' as const },
})
const numbers = (count: number, distinct = count): ChartPoint[] =>
  Array.from({ length: count }, (_, index) => [index % distinct, index])

describe('chooses the form that fits', () => {
  it.each<[string, Partial<ChartSpec>, number, string]>([
    ['a matrix that fits', { matrix: matrix(10) }, 674, 'heat'],
    ['a matrix that does not', { matrix: matrix(10) }, 300, 'table'],
    ['no value at all', { x: daily, series: [{ name: 'a', points: [[day(0), null]] }] }, 674, 'empty'],
    ['a single value', { mark: 'bar', x: daily, series: series(1, days(1)) }, 674, 'number'],
    ['500 points', { x: { type: 'number' }, series: [{ name: 'a', points: numbers(500) }] }, 674, 'scatter'],
    ['501 points', { x: { type: 'number' }, series: [{ name: 'a', points: numbers(501) }] }, 674, 'series'],
    [
      'parts of a whole',
      {
        parts: true,
        x: { type: 'category' },
        series: [
          {
            name: 'a',
            points: [
              ['x', 1],
              ['y', 2],
            ],
          },
        ],
      },
      674,
      'share',
    ],
    [
      'categories',
      {
        x: { type: 'category' },
        series: [
          {
            name: 'a',
            points: [
              ['x', 1],
              ['y', 2],
            ],
          },
        ],
      },
      674,
      'hbar',
    ],
    [
      'short categories, upright',
      {
        orientation: 'vertical',
        x: { type: 'category' },
        series: [
          {
            name: 'a',
            points: [
              ['x', 1],
              ['y', 2],
            ],
          },
        ],
      },
      674,
      'series',
    ],
  ])('%s', (_, members, width, form) => expect(chooseChartForm(chart(members), width).form).toBe(form))

  it('groups many points into spans', () => {
    const model = chooseChartForm(chart({ x: { type: 'number' }, series: [{ name: 'a', points: numbers(501) }] }), 674)
    expect((model as SeriesModel).keys).toHaveLength(45)
    expect((model as SeriesModel).density?.median).toBe(250)
  })

  it('spreads points that share their places', () => {
    const scatter = (count: number) =>
      chooseChartForm(
        chart({ x: { type: 'number' }, series: [{ name: 'a', points: numbers(count, 3) }] }),
        674,
      ) as ScatterModel
    expect(new Set(scatter(12).points.map(({ jitter }) => jitter)).size).toBe(4)
    expect(scatter(8).smallestGap).toBe(0)
  })
})

describe('arranges series', () => {
  const arrange = (members: Partial<ChartSpec>, width = 674) =>
    chooseChartForm(chart({ x: daily, ...members }), width) as SeriesModel
  const drawn = (model: SeriesModel) =>
    model.series.map(({ name, drawing, tone, isMuted }) => [name, drawing, isMuted ? 'muted' : tone])

  it('greys what is beyond four colours', () => {
    expect(drawn(arrange({ mark: 'bar', series: series(5) }))).toEqual([
      ['Series 0', 'line', 'muted'],
      ['Series 1', 'line', 'data'],
      ['Series 2', 'line', 'data2'],
      ['Series 3', 'line', 'data3'],
      ['Series 4', 'line', 'data4'],
    ])
    const stacked = arrange({ parts: true, series: series(5) })
    expect(drawn(stacked)).toEqual([
      ['Series 2', 'bar', 'data'],
      ['Series 3', 'bar', 'data2'],
      ['Series 4', 'bar', 'data3'],
      ['2 others', 'bar', 'mute'],
    ])
    expect(stacked.series.at(-1)!.values[0]).toBe(3)
    const halves = series(5).map((line, index) => ({
      ...line,
      points: days(2, () => (index === 1 ? 1.5 : index)),
    }))
    expect(arrange({ parts: true, series: halves }).series.at(-1)!.decimals).toBe(1)
  })

  it('stacks bars where an area would have no width', () => {
    const stack = (count: number) => arrange({ mark: 'area', parts: true, series: series(2, days(count)) })
    expect([1, 2].map((count) => stack(count).series[0]!.drawing)).toEqual(['bar', 'area'])
  })

  it('draws lines where bars would be too thin', () => {
    expect(arrange({ series: series(1, days(30)) }).series[0]!.drawing).toBe('bar')
    expect(arrange({ series: series(1, days(31)) }).series[0]!.drawing).toBe('line')
    const narrow = arrange({ mark: 'bar', series: series(3, days(28)) }, 300)
    expect(narrow.series[0]!.drawing).toBe('line')
    expect(narrow.notes).toHaveLength(1)
  })
})

describe('lays out', () => {
  const layOut = (members: Partial<ChartSpec>, zone = 'UTC') => {
    const spec = chart({ x: daily, ...members })
    return layOutChart(spec, chooseChartForm(spec, 600) as SeriesModel, 600, zone)
  }

  it('keeps negative values below zero', () => {
    const [panel] = layOut({
      series: series(
        1,
        days(5, (index) => -10 - index),
      ),
    }).panels
    expect([panel!.scale.low, panel!.scale.high]).toEqual([-15, 0])
  })

  it('writes 0 between small values on both sides of it', () => {
    const change = (index: number) => (index - 2) / 8
    const [panel] = layOut({ y: { unit: { kind: 'percent' } }, series: series(1, days(4, change)) }).panels
    expect(panel!.tickTexts).toEqual(['−0.3%', '−0.2%', '−0.1%', '0%', '0.1%', '0.2%'])
  })

  it('tells ticks apart', () => {
    const members = {
      y: { unit: { kind: 'count' }, min: 1_040_000 },
      series: series(
        1,
        days(5, (index) => 1_045_000 + index * 4000),
      ),
    } as const
    expect(layOut(members).panels[0]!.tickTexts).toEqual(['1.04M', '1.05M', '1.06M', '1.07M'])
  })

  const hours = (count: number): ChartPoint[] =>
    Array.from({ length: count }, (_, index) => [new Date(Date.UTC(2026, 5, 10, index)).toISOString(), index + 1])

  it.each([
    ['UTC', ['Jun 10', '3 AM', '6 AM', '9 AM', '12 PM', '3 PM', '6 PM', '9 PM']],
    ['Asia/Kathmandu', ['6 AM', '9 AM', '12 PM', '3 PM', '6 PM', '9 PM', 'Jun 11', '3 AM']],
    ['Mars/Olympus_Mons', ['Jun 10', '3 AM', '6 AM', '9 AM', '12 PM', '3 PM', '6 PM', '9 PM']],
  ])('labels hours in %s', (timezone, texts) => {
    const { xTicks } = layOut({ x: { type: 'time', grain: 'hour', timezone }, series: series(1, hours(24)) })
    expect(xTicks.map(({ text }) => text)).toEqual(texts)
  })

  it('carries three markers, periods first', () => {
    const note = (index: number) => ({ x: day(index), label: `Note ${index}`, kind: 'note' }) as const
    const { markers, notes } = layOut({
      series: series(1),
      annotations: [{ ...note(0), x_end: day(1) }, note(2), note(3), note(4), note(90)],
    })
    expect(markers.map(({ annotation }) => annotation.label)).toEqual(['Note 0', 'Note 4', 'Note 3'])
    expect(notes).toEqual([
      'One marker is outside these dates, so it is not drawn.',
      '1 more marker is in the table. A chart this size carries three.',
    ])
  })
})
