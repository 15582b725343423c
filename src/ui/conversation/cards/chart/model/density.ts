import type { NumberFormat } from '#shared/checks.ts'
import type { ChartAxis } from '#shared/records/cards/chart.ts'
import { formatCount } from '../../format/numbers.ts'
import { decimalsOf } from '../scale/chart-value.ts'
import type { ScatterPoint, SeriesModel } from '../types.ts'

interface DensityOptions {
  points: readonly ScatterPoint[]
  domain: readonly [number, number]
  width: number
  axis: ChartAxis
  unit: NumberFormat
  wish: string
}

const clamp = (value: number, least: number, most: number) => Math.max(least, Math.min(most, value))

/** Between two ranks the value lies on the line between them. */
function quantile(sorted: readonly number[], part: number): number {
  const rank = (sorted.length - 1) * part
  const below = sorted[Math.floor(rank)]!
  return below + (sorted[Math.ceil(rank)]! - below) * (rank % 1)
}

/** Draws a cloud of points as the middle and the spread of equal spans. */
export function groupIntoSpans({ points, domain: [low, high], width, axis, unit, wish }: DensityOptions): SeriesModel {
  const spanCount = clamp(Math.round((width - 40) / 14), 8, Math.min(60, Math.floor(points.length / 10)))
  const spanWidth = (high - low) / spanCount
  const spans = Array.from({ length: spanCount }, (): number[] => [])
  for (const { x, y } of points)
    spans[Math.min(spanCount - 1, Math.floor(((x - low) / (high - low)) * spanCount))]!.push(y)
  for (const span of spans) span.sort((first, second) => first - second)

  const inEach = (part: number) => spans.map((span) => (span.length > 0 ? quantile(span, part) : null))
  const medians = inEach(0.5)
  const decimals = decimalsOf(points.map(({ y }) => y))
  const count = formatCount(points.length)
  return {
    form: 'series',
    axis: axis.type === 'time' ? { ...axis, grain: undefined } : axis,
    keys: spans.map((_, index) => spanStart(low + index * spanWidth, spanWidth, axis)),
    series: [
      {
        name: 'Median',
        role: 'primary',
        unit,
        values: medians,
        ranges: { lows: inEach(0.1), highs: inEach(0.9) },
        incompleteFrom: spanCount,
        last: medians.findLastIndex((median) => median !== null),
        decimals,
        tone: 'data',
        drawing: 'line',
        isStacked: false,
        isMuted: false,
      },
    ],
    density: {
      count: points.length,
      median: quantile(
        points.map(({ y }) => y).sort((first, second) => first - second),
        0.5,
      ),
      counts: spans.map((span) => span.length),
      lowest: inEach(0),
      highest: inEach(1),
    },
    notes: [
      `${count} values are too many to draw one by one, so they are grouped into ${spanCount} equal spans. The line is each span’s median, the darker band holds the middle 80% and the pale band the full range.`,
    ],
    why: `${wish}; ${count} points are drawn as density, not dots`,
  }
}

/** With as many digits as it takes to tell the spans apart. */
function spanStart(value: number, spanWidth: number, { type }: ChartAxis): number {
  if (type === 'time') return Math.round(value)
  const decimals = clamp(1 - Math.floor(Math.log10(spanWidth)), 0, 10)
  return Number(value.toFixed(decimals))
}
