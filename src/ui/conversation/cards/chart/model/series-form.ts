import type { ChartSpec } from '#shared/records/cards/chart.ts'
import { decimalsOf } from '../scale/chart-value.ts'
import type { DrawnSeries, KeyedData, SeriesDrawing, SeriesModel } from '../types.ts'
import { panelNote } from './scatter-form.ts'
import { distinctUnits, seriesTones, valueUnit } from './series-data.ts'

type Kind = 'bar' | 'line' | 'area'

const mostBars = 30
const mostColours = 4
const leastBarWidth = 2.5

/** Series over time, or over categories whose names fit below them. */
export function arrangeSeries(spec: ChartSpec, data: KeyedData, width: number): SeriesModel {
  const { mark = 'auto', parts = false } = spec
  const { axis, keys } = data
  const notes: string[] = []
  const isCategory = axis.type === 'category'
  const isAsked = mark === 'bar' || mark === 'line' || mark === 'area'
  let kind: Kind = isAsked ? mark : isCategory || keys.length <= mostBars ? 'bar' : 'line'
  const points = `${keys.length} ${isCategory ? 'categories' : 'points over time'}`
  let why = isAsked
    ? `asked for ${kind}`
    : `auto: ${points} ${kind === 'bar' ? 'fit as bars' : 'are too many for bars, so a line'}`

  const counted = data.series.filter(({ role }) => role === 'primary' || role === 'other')
  const primaries = data.series.filter(({ role }) => role === 'primary')
  const units = distinctUnits(data.series.map(({ unit }) => unit))
  const isStacked = parts && kind !== 'line' && counted.length > 1
  // A surface needs two complete points to reach from one to the other.
  if (isStacked && Math.min(...counted.map(({ incompleteFrom }) => incompleteFrom)) < 2) kind = 'bar'

  if (kind === 'bar' && !isStacked) {
    const isCrowded = primaries.length > mostColours
    const barWidth = (((width - 40) / keys.length) * 0.62) / Math.max(1, primaries.length / units.length)
    if (isCrowded || barWidth < leastBarWidth) {
      kind = 'line'
      why += `, but ${isCrowded ? `${primaries.length} series` : `${keys.length} points`} do not fit side by side, so lines`
      notes.push(`${isAsked ? 'Bars were asked for. They' : 'Bars'} do not fit at this width, so this is a line.`)
    }
  }

  let { series } = data
  if (primaries.length > mostColours) {
    const top = rankPrimaries(primaries).slice(0, isStacked ? mostColours - 1 : mostColours)
    const rest = primaries.length - top.length
    notes.push(
      `Colour goes to the ${top.length} largest series by latest value. The other ${rest === 1 ? 'one is' : `${rest} are`} ${isStacked ? 'added together in grey' : 'grey'}; the table has all ${primaries.length}.`,
    )
    why += `; ${primaries.length} series is top ${top.length} plus the rest in grey`
    series = isStacked ? sumOthers(series, top, spec) : muteOthers(series, top)
  }
  if (units.length > 1) {
    notes.push(panelNote('time axis'))
    why += `; ${units.length} units become ${units.length} panels, not two y axes`
  }
  return { form: 'series', ...data, series: drawSeries(series, kind, isStacked), density: null, notes, why }
}

function rankPrimaries(primaries: readonly DrawnSeries[]): DrawnSeries[] {
  const latest = ({ values, last }: DrawnSeries) => values[last] ?? -Infinity
  return primaries.toSorted((first, second) => {
    const [a, b] = [latest(first), latest(second)]
    return a === b ? 0 : b - a
  })
}

function muteOthers(series: readonly DrawnSeries[], top: readonly DrawnSeries[]): DrawnSeries[] {
  return series.map((line) => ({ ...line, isMuted: line.role === 'primary' && !top.includes(line) }))
}

function sumOthers(series: readonly DrawnSeries[], top: readonly DrawnSeries[], spec: ChartSpec): DrawnSeries[] {
  const isSummed = (line: DrawnSeries) => line.role === 'other' || (line.role === 'primary' && !top.includes(line))
  const summed = series.filter(isSummed)
  const values = summed[0]!.values.map((_, index) => {
    const known = summed.map((line) => line.values[index] ?? null).filter((value) => value !== null)
    return known.length > 0 ? known.reduce((sum, value) => sum + value, 0) : null
  })
  const incompleteFrom = Math.min(...summed.map((line) => line.incompleteFrom))
  const rest: DrawnSeries = {
    ...summed[0]!,
    name: `${summed.length} others`,
    role: 'other',
    unit: valueUnit(spec),
    values,
    decimals: decimalsOf(values),
    ranges: null,
    incompleteFrom,
    last: values.length - 1,
  }
  const kept = series.filter((line) => !isSummed(line))
  const place = kept.findLastIndex(({ role }) => role === 'primary') + 1
  return kept.toSpliced(place, 0, rest)
}

const otherDrawings = { target: 'step', forecast: 'dots' } as const

function drawSeries(series: readonly DrawnSeries[], kind: Kind, isStacked: boolean): DrawnSeries[] {
  const coloured = series.filter(({ role, isMuted }) => role === 'primary' && !isMuted).length
  const primaries = series.filter(({ role }) => role === 'primary').length
  // Areas of several series would cover each other.
  const main: SeriesDrawing = kind === 'area' && !isStacked && primaries > 1 ? 'line' : kind
  let colour = 0
  return series.map((line) => {
    const { role, isMuted } = line
    if (isMuted || role === 'other') return { ...line, tone: 'mute', drawing: main, isStacked }
    if (role === 'primary') return { ...line, tone: seriesTones[colour++ % 4]!, drawing: main, isStacked }
    if (role === 'comparison') return { ...line, tone: 'control', drawing: kind === 'bar' ? 'tick' : 'line' }
    const tone = role === 'forecast' && coloured === 1 ? 'data' : 'muted'
    return { ...line, tone, drawing: otherDrawings[role] }
  })
}
