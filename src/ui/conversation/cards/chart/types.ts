import type { NumberFormat } from '#shared/checks.ts'
import type { AxisValue, ChartAxis, ChartMatrix, ChartSeries } from '#shared/records/cards/chart.ts'

/** `mute` is the grey of the rest, `control` that of a comparison, `muted` quiet ink. */
export type SeriesTone = 'data' | 'data2' | 'data3' | 'data4' | 'mute' | 'control' | 'muted'
export type SeriesDrawing = 'bar' | 'line' | 'area' | 'tick' | 'step' | 'dots'
export type Values = readonly (number | null)[]

/** A series with one slot for each key of the chart. */
export interface DrawnSeries {
  name: string
  role: NonNullable<ChartSeries['role']>
  unit: NumberFormat
  values: Values
  /** The ranges, or null when the series has none. */
  ranges: { lows: Values; highs: Values } | null
  /** The first key whose value is still growing; the number of keys when there is none. */
  incompleteFrom: number
  /** The key of the latest complete value, -1 without any value. */
  last: number
  decimals: number
  tone: SeriesTone
  drawing: SeriesDrawing
  isStacked: boolean
  isMuted: boolean
}

/** Values that were too many to draw, in equal spans. */
export interface Density {
  count: number
  median: number
  counts: readonly number[]
  lowest: Values
  highest: Values
}

interface ModelText {
  /** Stand below the drawing. */
  notes: string[]
  /** Why the chart has this form, in a line. */
  why: string
}

export interface KeyedData {
  axis: ChartAxis
  keys: readonly AxisValue[]
  series: DrawnSeries[]
}

export interface MatrixModel extends ModelText {
  form: 'heat' | 'table'
  matrix: ChartMatrix
  lowest: number
  highest: number
  columnWidth: number
}

export interface KeyedModel extends ModelText, KeyedData {
  /** `number` leads with the one series that counts, `numbers` with the latest value of each. */
  form: 'number' | 'numbers' | 'share' | 'hbar'
}

export interface SeriesModel extends ModelText, KeyedData {
  form: 'series'
  density: Density | null
}

export interface ScatterPoint {
  /** As it was sent. */
  readonly key: AxisValue
  x: number
  y: number
  series: number
  /** Sideways, as a part of the smallest gap between two values of x. */
  jitter: number
  range: readonly [low: number, high: number] | null
  isIncomplete: boolean
}

export interface ScatterModel extends ModelText {
  form: 'scatter'
  axis: ChartAxis
  names: readonly string[]
  units: readonly NumberFormat[]
  points: readonly ScatterPoint[]
  domain: readonly [number, number]
  /** Of x; 0 when nothing is jittered. */
  smallestGap: number
}

export type ChartModel =
  | { form: 'error' | 'empty'; notes: string[]; why: string }
  | MatrixModel
  | KeyedModel
  | SeriesModel
  | ScatterModel
