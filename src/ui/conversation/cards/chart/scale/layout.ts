import { type NumberFormat, sameNumberFormat } from '#shared/checks.ts'
import { firstGraphemes } from '#shared/graphemes.ts'
import type { ChartSpec } from '#shared/records/cards/chart.ts'
import { distinctUnits, thresholdNote, valueUnit } from '../model/series-data.ts'
import type { DrawnSeries, ScatterModel, SeriesModel } from '../types.ts'
import { axisPosition, createKeyLabels, keyEnd, keyTicks } from './axis-keys.ts'
import { countUnit, formatTicks } from './chart-value.ts'
import { type Tick, timeTicks } from './time-ticks.ts'
import { logScale, niceScale, type ValueScale } from './value-scale.ts'

type Annotation = NonNullable<ChartSpec['annotations']>[number]
type Threshold = NonNullable<ChartSpec['thresholds']>[number]

export interface PlacedMarker {
  annotation: Annotation
  /** On the x axis; equal for a moment. */
  start: number
  end: number
  x: number
  xEnd: number
}

export interface ChartPanel {
  unit: NumberFormat
  caption: string
  /** Of the whole panel, and of the plot inside it. */
  top: number
  plotTop: number
  plotBottom: number
  scale: ValueScale
  tickTexts: readonly string[]
  /** What of the model belongs here. */
  series: readonly DrawnSeries[]
  thresholds: readonly Threshold[]
  /** The pixels of a value, null for one that can't be drawn. */
  y(value: number): number | null
}

export interface ChartLayout {
  width: number
  height: number
  plotLeft: number
  plotRight: number
  /** Room for one key. Scatters have none. */
  slot: number
  panels: readonly ChartPanel[]
  markers: readonly PlacedMarker[]
  xTicks: readonly { x: number; text: string }[]
  /** Each key has a room of its own, as bars need it. */
  hasSlots: boolean
  /** Bounds of y that the agent asked for can leave values outside. */
  isClipped: boolean
  notes: readonly string[]
  /** The pixels of a place on the x axis of a scatter, or of a time. */
  x(position: number): number
  /** The pixels of the middle of a key. */
  keyX(index: number): number
}

const rightMargin = 4
const mostMarkers = 3

export function layOutChart(
  spec: ChartSpec,
  model: SeriesModel | ScatterModel,
  width: number,
  zone: string | undefined,
): ChartLayout {
  const { y: yAxis } = spec
  const isScatter = model.form === 'scatter'
  const units = distinctUnits(isScatter ? drawnUnits(model) : model.series.map(({ unit }) => unit))
  const extent = extentOf(model)
  const { kept, notes } = chooseMarkers(spec, extent)
  const hasMany = units.length > 1
  const unitOfY = valueUnit(spec)

  let top = 0
  const panels = units.map((unit, index): ChartPanel => {
    const isOfY = sameNumberFormat(unit, unitOfY)
    const series = isScatter ? [] : model.series.filter((line) => sameNumberFormat(line.unit, unit))
    const thresholds = isOfY ? (spec.thresholds ?? []) : []
    const isLog = isOfY && yAxis?.scale === 'log'
    const values = isScatter ? scatterValues(model, unit) : seriesValues(model, series)
    const scale = chooseScale(
      [...values, ...thresholds.map(({ value }) => value)],
      unit,
      isOfY ? yAxis : undefined,
      hasMany,
    )
    const names = isScatter
      ? model.names.filter((_, place) => sameNumberFormat(model.units[place]!, unit))
      : series.map(({ name }) => name)
    const ownLabel = yAxis?.label ?? (unit.kind === 'custom' ? unit.suffix : '')
    const caption = cutToFit(
      [hasMany || !isOfY ? names.join(', ') : ownLabel, isLog && 'log scale'].filter(Boolean).join(' · '),
      width,
    )
    const isLast = index === units.length - 1
    const plotTop = top + topMargin(hasMany, caption !== '' || (index === 0 && kept.length > 0))
    const plotBottom = plotTop + (hasMany ? 96 : 144)
    const panelTop = top
    top = plotBottom + (isLast ? (isScatter && model.axis.label ? 38 : 22) : 8)
    return {
      unit,
      caption,
      top: panelTop,
      plotTop,
      plotBottom,
      scale,
      tickTexts: formatTicks(scale.ticks, unit),
      series,
      thresholds,
      y(value) {
        const part = scale.position(value)
        return part === null ? null : plotBottom - part * (plotBottom - plotTop)
      },
    }
  })

  const longestTick = Math.max(...panels.flatMap(({ tickTexts }) => tickTexts.map(({ length }) => length)))
  const plotLeft = Math.max(26, longestTick * 6.4 + 12)
  const plotWidth = Math.max(1, width - plotLeft - rightMargin)
  const budget = Math.max(2, Math.min(8, Math.floor(plotWidth / 62)))
  const { x, tickX, keyX, slot, hasSlots } = placeOnX(model, plotLeft, plotWidth)
  if (yAxis?.scale === 'log' && units.some((unit) => sameNumberFormat(unit, unitOfY)))
    notes.push('Log scale: each gridline is 10 times the one below it.')
  const missing = thresholdNote(spec, units)
  if (missing) notes.push(missing)
  return {
    width,
    height: top,
    plotLeft,
    plotRight: plotLeft + plotWidth,
    slot,
    panels,
    markers: kept.map((marker) => ({ ...marker, x: x(marker.start), xEnd: x(marker.end) })),
    xTicks: chooseXTicks(model, zone, budget).map(({ at, text }) => ({ x: tickX(at), text })),
    hasSlots,
    isClipped: yAxis?.min !== undefined || yAxis?.max !== undefined,
    notes,
    x,
    keyX,
  }
}

/** Texts in a drawing neither wrap nor end with it. */
function cutToFit(text: string, width: number): string {
  const most = Math.floor(width / 6)
  return text.length > most ? `${firstGraphemes(text, most - 1)}…` : text
}

function drawnUnits({ points, units }: ScatterModel): NumberFormat[] {
  const drawn = new Set(points.map(({ series }) => series))
  return units.filter((_, index) => drawn.has(index))
}

function topMargin(hasMany: boolean, hasText: boolean): number {
  if (hasMany) return 30
  return hasText ? 24 : 10
}

function extentOf(model: SeriesModel | ScatterModel): readonly [number, number] {
  if (model.form === 'scatter') return model.domain
  const { keys, axis } = model
  return [axisPosition(keys[0]!), keyEnd(keys.at(-1)!, axis)]
}

function* scatterValues({ points, units }: ScatterModel, unit: NumberFormat): Iterable<number> {
  for (const { y, range, series } of points) {
    if (!sameNumberFormat(units[series]!, unit)) continue
    yield y
    if (range) yield* range
  }
}

/** Everything that a panel draws: values, their ranges, and what stacked ones add up to. */
function* seriesValues({ keys, density }: SeriesModel, series: readonly DrawnSeries[]): Iterable<number> {
  const stacked = series.filter(({ isStacked }) => isStacked)
  for (const index of keys.keys()) {
    if (stacked.length > 0) yield stacked.reduce((sum, { values }) => sum + (values[index] ?? 0), 0)
    for (const { values, ranges } of series) {
      for (const value of [values[index], ranges?.lows[index], ranges?.highs[index]])
        if (value !== null && value !== undefined) yield value
    }
    for (const value of [density?.lowest[index], density?.highest[index]])
      if (value !== null && value !== undefined) yield value
  }
}

/** Shared by panels and horizontal bars. */
export function chooseScale(
  values: Iterable<number>,
  unit: NumberFormat,
  axis: ChartSpec['y'],
  hasMany = false,
): ValueScale {
  let lowest = Infinity
  let lowestPositive = Infinity
  let highest = -Infinity
  for (const value of values) {
    if (value < lowest) lowest = value
    if (value > highest) highest = value
    if (value > 0 && value < lowestPositive) lowestPositive = value
  }
  if (axis?.scale === 'log') return logScale(axis.min ?? lowestPositive, axis.max ?? highest)
  const low = axis?.min ?? Math.min(0, lowest)
  const high = axis?.max ?? Math.max(0, highest)
  // A bound that the agent asked for can lie beyond all values.
  return niceScale(Math.min(low, high), Math.max(low, high), unit, hasMany ? 3 : 4)
}

type KeptMarker = Pick<PlacedMarker, 'annotation' | 'start' | 'end'>

function chooseMarkers({ annotations = [], x }: ChartSpec, [from, to]: readonly [number, number]) {
  const notes: string[] = []
  const placed = annotations.map((annotation): KeptMarker => {
    const ends = [annotation.x, annotation.x_end ?? annotation.x].map(axisPosition) as [number, number]
    return { annotation, start: Math.min(...ends), end: Math.max(...ends) }
  })
  const inside = placed.filter(({ start, end }) => end >= from && start <= to)
  const outside = placed.length - inside.length
  if (outside > 0) {
    const place = x?.type === 'time' ? 'these dates' : 'this range'
    notes.push(
      outside === 1
        ? `One marker is outside ${place}, so it is not drawn.`
        : `${outside} markers are outside ${place}, so they are not drawn.`,
    )
  }
  const ranked = inside.toSorted(
    (first, second) =>
      Number(second.end > second.start) - Number(first.end > first.start) || second.start - first.start,
  )
  const more = ranked.length - mostMarkers
  if (more > 0)
    notes.push(
      `${more} more ${more === 1 ? 'marker is' : 'markers are'} in the table. A chart this size carries three.`,
    )
  return { kept: ranked.slice(0, mostMarkers), notes }
}

/** Bars stand in the middle of the room that their time has, lines go from edge to edge. */
function placeOnX(model: SeriesModel | ScatterModel, left: number, width: number) {
  if (model.form === 'scatter') {
    const [from, to] = model.domain
    const x = (position: number) => left + ((position - from) / (to - from)) * width
    return { x, tickX: x, keyX: () => left, slot: 0, hasSlots: false }
  }
  const { keys, axis, series } = model
  const count = keys.length
  const slot = width / count
  const hasSlots = series.some(({ drawing }) => drawing === 'bar') || count === 1
  const gap = hasSlots ? slot : width / (count - 1)
  const offset = hasSlots ? slot / 2 : 0
  const keyX = (index: number) => left + index * gap + offset
  if (axis.type === 'category') return { x: keyX, tickX: keyX, keyX, slot, hasSlots }
  const positions = keys.map(axisPosition)
  const end = keyEnd(keys.at(-1)!, axis)
  const x = (position: number) => {
    const next = positions.findIndex((key) => key > position)
    const index = next < 0 ? count - 1 : Math.max(0, next - 1)
    const start = positions[index]!
    const part = (position - start) / ((positions[index + 1] ?? end) - start)
    return Math.min(left + width, left + (index + Math.max(0, Math.min(1, part))) * gap)
  }
  return { x, tickX: (position: number) => x(position) + offset, keyX, slot, hasSlots }
}

/** Each at its place on the x axis; for categories that is the number of the key. */
function chooseXTicks(model: SeriesModel | ScatterModel, zone: string | undefined, budget: number): Tick[] {
  const { axis } = model
  const ownZone = axis.timezone ?? zone
  const numberTicks = (low: number, high: number) => {
    const { ticks } = niceScale(low, high, countUnit, 5)
    const { short } = createKeyLabels(ticks, axis)
    return ticks.map((at) => ({ at, text: short(at) }))
  }
  if (model.form === 'scatter')
    return axis.type === 'time' ? timeTicks(...model.domain, ownZone, budget) : numberTicks(...model.domain)

  const { keys } = model
  const labels = createKeyLabels(keys, axis, zone)
  const isInstant = axis.type === 'time' && typeof keys[0] === 'number'
  if (isInstant || axis.type === 'number') {
    const [first, last] = [axisPosition(keys[0]!), axisPosition(keys.at(-1)!)]
    const ticks = isInstant ? timeTicks(first, last, ownZone, budget) : numberTicks(first, last)
    if (ticks.length > 1) return ticks
  }
  const toTick = (index: number): Tick => ({
    at: axis.type === 'category' ? index : axisPosition(keys[index]!),
    text: labels.short(keys[index]!),
  })
  if (isInstant) {
    const step = Math.ceil(keys.length / budget)
    return [...keys.keys()].filter((index) => index % step === 0).map(toTick)
  }
  let hasYear = false
  return keyTicks(keys, axis, budget).map((index) => {
    const tick = toTick(index)
    if (axis.grain !== 'month') return tick
    const needsYear = !hasYear || String(keys[index]).endsWith('-01')
    hasYear = true
    return needsYear ? { ...tick, text: labels.long(keys[index]!) } : tick
  })
}
