import type { ChartAxis, ChartSeries, ChartSpec } from '#shared/records/cards/chart.ts'
import { formatCount } from '../../format/numbers.ts'
import { axisPosition, isDate } from '../scale/axis-keys.ts'
import { countUnit } from '../scale/chart-value.ts'
import { niceScale } from '../scale/value-scale.ts'
import type { ChartModel, ScatterPoint } from '../types.ts'
import { groupIntoSpans } from './density.ts'
import { axisOf, distinctUnits, valueUnit } from './series-data.ts'

const mostPoints = 500
const halfHour = 1_800_000

/** Whether the values of x are measured, and not the marks of a calendar. */
export function isScatter(spec: ChartSpec): boolean {
  const { type, grain } = axisOf(spec)
  if (type === 'number') return true
  return type === 'time' && (spec.mark === 'scatter' || grain === undefined)
}

export function chooseScatterForm(
  spec: ChartSpec,
  series: readonly ChartSeries[],
  width: number,
  wish: string,
): ChartModel {
  const plain = series.flatMap((line, index) => pointsOf(line, index))
  // A day is the same one everywhere.
  const isCalendar = axisOf(spec).type === 'time' && plain.every(({ key }) => isDate(key))
  const axis: ChartAxis = isCalendar ? { ...axisOf(spec), timezone: 'UTC' } : axisOf(spec)
  const units = distinctUnits(
    series.filter(({ points }) => points.some(([, y]) => y !== null)).map(({ unit }) => unit ?? valueUnit(spec)),
  )
  const domain = domainOf(plain, axis)
  if (plain.length > mostPoints && units.length === 1)
    return groupIntoSpans({ points: plain, domain, width, axis, unit: units[0]!, wish })

  const notes: string[] = []
  if (units.length > 1) notes.push(panelNote('x axis'))
  const jitter = axis.type === 'number' ? jitterPoints(plain) : null
  const points = jitter?.points ?? plain
  let why = `${wish}; x is ${axis.type === 'time' ? 'arbitrary instants' : 'a number'}, so a scatter`
  if (jitter) {
    const count = formatCount(points.length)
    notes.push(
      `${count} points share ${jitter.valueCount} values of ${axis.label?.toLowerCase() ?? 'x'}, so each value’s points are spread sideways to keep them apart. Only the column a point is in means something; the table has the exact values.`,
    )
    why += `, jittered because ${count} points sit on ${jitter.valueCount} x values`
  }
  if (units.length > 1) why += `; ${units.length} units become ${units.length} panels`
  return {
    form: 'scatter',
    axis,
    names: series.map(({ name }) => name),
    units: series.map(({ unit }) => unit ?? valueUnit(spec)),
    points,
    domain,
    smallestGap: jitter?.gap ?? 0,
    notes,
    why,
  }
}

/** A second scale on one plot would invent crossings. */
export const panelNote = (axis: 'x axis' | 'time axis') =>
  `Each unit gets its own panel on one ${axis}. Two scales on one plot would invent crossings.`

function pointsOf({ points, incomplete_from }: ChartSeries, series: number): ScatterPoint[] {
  const incompleteFrom = incomplete_from === undefined ? Infinity : axisPosition(incomplete_from)
  return points.flatMap(([value, y, low, high]) => {
    if (y === null) return []
    const x = axisPosition(value)
    const range = low === undefined || high === undefined ? null : ([low, high] as const)
    return { key: value, x, y, series, jitter: 0, range, isIncomplete: x >= incompleteFrom }
  })
}

function domainOf(points: readonly ScatterPoint[], axis: ChartAxis): [number, number] {
  let low = Infinity
  let high = -Infinity
  for (const { x } of points) {
    if (x < low) low = x
    if (x > high) high = x
  }
  if (axis.type === 'number') {
    const scale = niceScale(low, high, countUnit, 5)
    return [scale.low, scale.high]
  }
  return low === high ? [low - halfHour, high + halfHour] : [low, high]
}

/** Points on the same few values of x would hide each other. */
function jitterPoints(points: readonly ScatterPoint[]) {
  const distinct = [...new Set(points.map(({ x }) => x))].sort((first, second) => first - second)
  if (distinct.length < 2 || distinct.length * 3 > points.length) return null
  const seen = new Map<number, number>()
  return {
    valueCount: distinct.length,
    gap: Math.min(...distinct.slice(1).map((value, index) => value - distinct[index]!)),
    points: points.map((point) => {
      const place = seen.get(point.x) ?? 0
      seen.set(point.x, place + 1)
      // The golden ratio never puts two neighbours close to each other.
      return { ...point, jitter: ((place * 0.618034) % 1) - 0.5 }
    }),
  }
}
