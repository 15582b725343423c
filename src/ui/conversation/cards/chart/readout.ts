import { sameNumberFormat } from '#shared/checks.ts'
import { counted } from '#ui/base/common/counted.ts'
import { formatCount, formatDecimals } from '../format/numbers.ts'
import { axisPosition, type KeyLabels, keyEnd } from './scale/axis-keys.ts'
import { formatChartValue } from './scale/chart-value.ts'
import type { ChartLayout, PlacedMarker } from './scale/layout.ts'
import type { DrawnSeries, SeriesModel } from './types.ts'
import { totalsOf } from './totals.ts'

export interface ReadValue {
  line: DrawnSeries
  text: string
  /** The range, and how many values stand behind it. */
  more: string
}

export interface KeyReading {
  label: string
  values: ReadValue[]
  /** Whatever else there is to say about the key. */
  facts: string[]
}

export const writeValue = (
  value: number | null | undefined,
  { unit, decimals }: Pick<DrawnSeries, 'unit' | 'decimals'>,
) => formatChartValue(value, unit, { decimals })

/** The markers whose time meets that of a key. */
export function markersAt(
  index: number,
  { keys, axis }: Pick<SeriesModel, 'keys' | 'axis'>,
  markers: readonly Pick<PlacedMarker, 'annotation' | 'start' | 'end'>[],
): string[] {
  if (axis.type === 'category') return []
  const from = axisPosition(keys[index]!)
  const to = index + 1 < keys.length ? axisPosition(keys[index + 1]!) : keyEnd(keys[index]!, axis)
  return markers
    .filter(({ start, end }) => end >= from && start < to)
    .map(({ annotation: { label, detail } }) => (detail ? `${label} (${detail})` : label))
}

/** All that a chart knows about one of its keys. */
export function readKey(index: number, model: SeriesModel, layout: ChartLayout, labels: KeyLabels): KeyReading {
  const { keys, series, density } = model
  const shown = series.filter(({ isMuted }) => !isMuted)
  const values = shown.flatMap((line): ReadValue[] => {
    const value = line.values[index] ?? null
    if (value === null) {
      const isGap = line.role === 'primary' && index <= line.values.findLastIndex((other) => other !== null)
      return isGap ? [{ line, text: 'no data', more: '' }] : []
    }
    const [low, high] = [line.ranges?.lows[index] ?? null, line.ranges?.highs[index] ?? null]
    const range = low === null || high === null ? '' : `${writeValue(low, line)} to ${writeValue(high, line)}`
    const count = density ? `, ${formatCount(density.counts[index]!)} values` : ''
    return [
      { line, text: writeValue(value, line), more: `${range && `, ${density ? 'middle 80% ' : ''}${range}`}${count}` },
    ]
  })
  return {
    label: labels.long(keys[index]!),
    values,
    facts: [
      ...describeMuted(index, series),
      ...describeTotal(index, layout),
      ...describeChange(index, shown),
      ...(series.some((line) => index >= line.incompleteFrom && (line.values[index] ?? null) !== null)
        ? ['incomplete']
        : []),
      ...markersAt(index, model, layout.markers),
    ],
  }
}

function describeMuted(index: number, series: readonly DrawnSeries[]): string[] {
  const muted = series.filter(({ isMuted, values }) => isMuted && (values[index] ?? null) !== null)
  const [first] = muted
  if (!first) return []
  const values = muted.map((line) => line.values[index]!)
  const range = new Set([Math.min(...values), Math.max(...values)].map((value) => writeValue(value, first)))
  return [`${counted(muted.length, 'other')} ${[...range].join(' to ')}`]
}

function describeTotal(index: number, { panels }: ChartLayout): string[] {
  for (const panel of panels) {
    const stack = panel.series.filter(({ isStacked }) => isStacked)
    const total = totalsOf(stack)[index] ?? null
    if (total === null) continue
    return [
      `Total ${writeValue(total, { unit: panel.unit, decimals: Math.max(...stack.map(({ decimals }) => decimals)) })}`,
    ]
  }
  return []
}

function describeChange(index: number, shown: readonly DrawnSeries[]): string[] {
  const primaries = shown.filter(({ role }) => role === 'primary')
  const [only] = primaries
  const comparison = shown.find(({ role }) => role === 'comparison')
  const value = only?.values[index] ?? null
  const before = comparison?.values[index] ?? null
  if (primaries.length !== 1 || !comparison || value === null || before === null) return []
  if (!sameNumberFormat(only!.unit, comparison.unit)) return []
  const change = value - before
  const sign = change < 0 ? '−' : '+'
  if (only!.unit.kind === 'percent') return [`${sign}${formatDecimals(Math.abs(change), 1)} pts`]
  if (before !== 0) return [`${sign}${Math.round(Math.abs((change / before) * 100))}%`]
  return [`${sign}${writeValue(Math.abs(change), only!)}`]
}
