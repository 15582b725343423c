import { type NumberFormat, sameNumberFormat } from '#shared/checks.ts'
import type { AxisValue, ChartSpec } from '#shared/records/cards/chart.ts'
import { formatCount, formatDecimals, formatUnitValue } from '../format/numbers.ts'
import type { Direction } from '../kit/marks.tsx'
import { axisOf, valueUnit } from './model/series-data.ts'
import { writeValue } from './readout.ts'
import { decimalsOf, formatChartValue } from './scale/chart-value.ts'
import type { ChartModel, DrawnSeries, KeyedData } from './types.ts'

export interface HeadlineDelta {
  dir: Direction
  tone: 'good' | 'bad' | 'quiet'
  text: string
}

export interface ChartHeadlineText {
  value: string
  delta: HeadlineDelta | null
  period: string
  note: string
}

type DeltaKind = 'pct' | 'pts' | 'abs'
type WriteKey = (key: AxisValue) => string

function createDelta(
  value: number,
  kind: DeltaKind,
  unit: NumberFormat,
  better: 'up' | 'down' | undefined,
): HeadlineDelta {
  const size = Math.abs(value)
  const texts = {
    pts: () => `${formatDecimals(size, 1)} pts`,
    pct: () => `${formatDecimals(size, size < 10 ? 1 : 0)}%`,
    abs: () => formatUnitValue(size, unit),
  }
  const dir = value === 0 ? 'flat' : value > 0 ? 'up' : 'down'
  const tone = better === undefined || dir === 'flat' ? 'quiet' : dir === better ? 'good' : 'bad'
  return { dir, tone, text: texts[kind]() }
}

/** The latest figure of each series, by its name. */
export function latestFigures({ series, keys }: KeyedData, writeKey: WriteKey): readonly ChartHeadlineText[] {
  return series
    .filter(({ last }) => last >= 0)
    .map((line) => ({
      value: writeValue(line.values[line.last], line),
      delta: null,
      period: line.name,
      note: `${writeKey(keys[line.last]!)}.`,
    }))
}

/** The one figure that a chart leads with, if it has one. */
export function chooseHeadline(spec: ChartSpec, model: ChartModel, writeKey: WriteKey): ChartHeadlineText | null {
  const { headline, y } = spec
  const unitOfY = valueUnit(spec)
  if (headline) {
    const { value, unit = unitOfY, delta, period, note = '' } = headline
    return {
      value: formatChartValue(value, unit, { decimals: decimalsOf([value]) }),
      delta: delta ? createDelta(delta.value, delta.kind, unit, y?.better) : null,
      period,
      note,
    }
  }
  if (!('series' in model) || model.form === 'numbers') return null
  const { series } = model
  if (model.form === 'share') return totalOfParts(series[0]!)
  if (model.form === 'series' && model.density) {
    const { median, count } = model.density
    return {
      value: writeValue(median, series[0]!),
      delta: null,
      period: `Median of all ${formatCount(count)} values`,
      note: '',
    }
  }
  const primaries = series.filter(({ role }) => role === 'primary')
  if (axisOf(spec).type !== 'time') {
    const line = model.form === 'number' ? primaries.find(({ last }) => last >= 0) : undefined
    if (!line) return null
    return {
      value: writeValue(line.values[line.last], line),
      delta: null,
      period: writeKey(model.keys[line.last]!),
      note: '',
    }
  }
  return sumOfStack(model, unitOfY, writeKey) ?? latestValue(spec, model, primaries, writeKey)
}

function totalOfParts(whole: DrawnSeries): ChartHeadlineText {
  const known = whole.values.filter((value) => value !== null)
  const isComplete = known.length === whole.values.length
  return {
    value: writeValue(
      known.reduce((sum, value) => sum + value, 0),
      whole,
    ),
    delta: null,
    period: isComplete ? `Total of all ${known.length} parts` : `Total of the ${known.length} known parts`,
    note: '',
  }
}

function sumOfStack({ series, keys }: KeyedData, unitOfY: NumberFormat, writeKey: WriteKey): ChartHeadlineText | null {
  const stack = series.filter(({ isStacked }) => isStacked)
  if (stack.length === 0 || !stack.every(({ unit }) => sameNumberFormat(unit, unitOfY))) return null
  const last = Math.min(...stack.map((line) => line.last))
  const values = stack.map((line) => line.values[last] ?? null).filter((value) => value !== null)
  if (values.length < stack.length) return null
  const sum = values.reduce((total, value) => total + value, 0)
  const decimals = Math.max(...stack.map((line) => line.decimals))
  return {
    value: writeValue(sum, { unit: unitOfY, decimals }),
    delta: null,
    period: writeKey(keys[last]!),
    note: `Total of ${stack.length} series.`,
  }
}

function latestValue(
  { y }: ChartSpec,
  { series, keys }: KeyedData,
  primaries: readonly DrawnSeries[],
  writeKey: WriteKey,
): ChartHeadlineText | null {
  const [line] = primaries
  if (!line || primaries.length > 1 || line.last < 0) return null
  const value = line.values[line.last]!
  const comparison = series.find(({ role, values }) => role === 'comparison' && (values[line.last] ?? null) !== null)
  const before = comparison?.values[line.last] ?? null
  const isSameUnit = comparison !== undefined && sameNumberFormat(comparison.unit, line.unit)
  let delta: HeadlineDelta | null = null
  if (before !== null && isSameUnit) {
    if (line.unit.kind === 'percent') delta = createDelta(value - before, 'pts', line.unit, y?.better)
    else if (before !== 0) delta = createDelta(((value - before) / Math.abs(before)) * 100, 'pct', line.unit, y?.better)
  }
  const lonely = keys.length === 1 ? 'One value so far, so there is no trend to draw.' : ''
  return {
    value: writeValue(value, line),
    delta,
    period: writeKey(keys[line.last]!),
    note: comparison ? `${comparison.name}: ${writeValue(before, comparison)}.` : lonely,
  }
}
