import { type NumberFormat, sameNumberFormat } from '#shared/checks.ts'
import type { AxisValue, ChartAxis, ChartSeries, ChartSpec } from '#shared/records/cards/chart.ts'
import { axisKey, axisPosition } from '../scale/axis-keys.ts'
import { countUnit, decimalsOf } from '../scale/chart-value.ts'
import type { DrawnSeries, KeyedData, SeriesTone, Values } from '../types.ts'

/** The colours of the series that count, in order. */
export const seriesTones: readonly SeriesTone[] = ['data', 'data2', 'data3', 'data4']

const categories: ChartAxis = { type: 'category' }

export const axisOf = ({ x }: Pick<ChartSpec, 'x'>): ChartAxis => x ?? categories
export const valueUnit = ({ y }: Pick<ChartSpec, 'y'>): NumberFormat => y?.unit ?? countUnit

/** Each unit once, in the order of appearance. */
export function distinctUnits(units: readonly NumberFormat[]): NumberFormat[] {
  const distinct: NumberFormat[] = []
  for (const unit of units) if (!distinct.some((known) => sameNumberFormat(known, unit))) distinct.push(unit)
  return distinct
}

/** The latest value that is complete, or else the latest of all. -1 when there is none. */
export function lastIndex(values: Values, incompleteFrom: number): number {
  const complete = values.slice(0, incompleteFrom).findLastIndex((value) => value !== null)
  return complete >= 0 ? complete : values.findLastIndex((value) => value !== null)
}

/** Puts the points of all series on the same keys. */
export function collectSeries(spec: ChartSpec, series: readonly ChartSeries[]): KeyedData {
  const axis = axisOf(spec)
  const found = new Set(series.flatMap(({ points }) => points.map(([x]) => axisKey(x, axis))))
  const keys = [...found]
  if (axis.type !== 'category') {
    const positions = new Map(keys.map((key) => [key, axisPosition(key)]))
    keys.sort((first, second) => positions.get(first)! - positions.get(second)!)
  }
  const places = new Map(keys.map((key, index) => [key, index]))
  return { axis, keys, series: series.map((line) => placeSeries(line, spec, axis, keys, places)) }
}

function placeSeries(
  { name, role = 'primary', unit, points, incomplete_from }: ChartSeries,
  spec: ChartSpec,
  axis: ChartAxis,
  keys: readonly AxisValue[],
  places: ReadonlyMap<AxisValue, number>,
): DrawnSeries {
  const blank = () => Array.from<number | null>({ length: keys.length }).fill(null)
  const values = blank()
  const lows = blank()
  const highs = blank()
  let hasRanges = false
  for (const [x, y, low, high] of points) {
    const place = places.get(axisKey(x, axis))!
    values[place] = y
    if (low === undefined || high === undefined) continue
    hasRanges = true
    lows[place] = low
    highs[place] = high
  }
  const incompleteFrom = incomplete_from === undefined ? keys.length : placeFrom(incomplete_from, axis, keys)
  return {
    name,
    role,
    unit: unit ?? valueUnit(spec),
    values,
    ranges: hasRanges ? { lows, highs } : null,
    incompleteFrom,
    last: lastIndex(values, incompleteFrom),
    decimals: decimalsOf(values),
    tone: 'data',
    drawing: 'line',
    isStacked: false,
    isMuted: false,
  }
}

/** The first key at or after a value. */
function placeFrom(value: AxisValue, axis: ChartAxis, keys: readonly AxisValue[]): number {
  const place =
    axis.type === 'category' ? keys.indexOf(value) : keys.findIndex((key) => axisPosition(key) >= axisPosition(value))
  return place < 0 ? keys.length : place
}

/** Thresholds are in the unit of y. Without a series in it, they would mean nothing. */
export function thresholdNote(spec: ChartSpec, units: readonly NumberFormat[]): string | null {
  const count = spec.thresholds?.length ?? 0
  if (count === 0 || units.some((unit) => sameNumberFormat(unit, valueUnit(spec)))) return null
  return `No series is in y's unit, so its ${count === 1 ? 'line is' : 'lines are'} not drawn.`
}
