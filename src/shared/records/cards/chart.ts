import {
  isBoundedList,
  isCalendarDate,
  isFiniteNumber,
  isMonth,
  isText,
  isTimestamp,
  sameNumberFormat,
} from '../../checks.ts'
import { acceptedBy, areDistinct, finiteNumber, matching, numberFormat, text, z } from '../../schema.ts'
import { cardHead, explainsError, hasCardContent } from './head.ts'

const chartAxis = z
  .strictObject({
    type: z.enum(['time', 'category', 'number']),
    grain: z.enum(['minute', 'hour', 'day', 'week', 'month']).optional(),
    label: text(80).optional(),
    timezone: matching(/^(?=.{1,64}$)[A-Za-z][A-Za-z0-9_+-]*(?:\/[A-Za-z0-9_+-]+){0,2}$/).optional(),
  })
  .refine((axis) => axis.grain === undefined || axis.type === 'time')
export type ChartAxis = z.infer<typeof chartAxis>

const valueAxis = z
  .strictObject({
    unit: numberFormat,
    scale: z.enum(['linear', 'log']).optional(),
    min: finiteNumber.optional(),
    max: finiteNumber.optional(),
    label: text(80).optional(),
    better: z.enum(['up', 'down']).optional(),
  })
  .refine(({ min, max }) => min === undefined || max === undefined || min < max)

export type AxisValue = string | number
/** x and y, for an estimate with its low and high. */
export type ChartPoint = [x: AxisValue, y: number | null] | [x: AxisValue, y: number | null, low: number, high: number]

function isChartPoint(value: unknown): value is ChartPoint {
  if (!Array.isArray(value) || (value.length !== 2 && value.length !== 4)) return false
  const [x, y, low, high] = value as unknown[]
  if (typeof x !== 'string' && !isFiniteNumber(x)) return false
  if (y !== null && !isFiniteNumber(y)) return false
  if (value.length === 2) return true
  return isFiniteNumber(low) && isFiniteNumber(high) && low <= high && (y === null || (low <= y && y <= high))
}

const axisValue = z.custom<AxisValue>((value) => typeof value === 'string' || isFiniteNumber(value))

const series = z.strictObject({
  name: text(80),
  role: z.enum(['primary', 'comparison', 'target', 'forecast', 'other']).optional(),
  points: z.custom<ChartPoint[]>((value) => isBoundedList(value, 2000, isChartPoint)),
  unit: numberFormat.optional(),
  incomplete_from: axisValue.optional(),
})
export type ChartSeries = z.infer<typeof series>

const matrix = z
  .strictObject({
    rows: z.array(axisValue).max(60),
    cols: z.array(axisValue).max(60),
    row_dim: chartAxis.optional(),
    col_dim: chartAxis.optional(),
    values: z.array(z.array(finiteNumber.nullable()).max(60)).max(60),
    unit: numberFormat,
  })
  .refine(
    ({ rows, cols, row_dim, col_dim, values }) =>
      rows.every((row) => isAxisValue(row, row_dim)) &&
      cols.every((col) => isAxisValue(col, col_dim)) &&
      values.length === rows.length &&
      values.every((cells) => cells.length === cols.length),
  )
export type ChartMatrix = z.infer<typeof matrix>

const chartShape = z.strictObject({
  ...cardHead,
  kind: z.literal('chart'),
  mark: z.enum(['auto', 'bar', 'line', 'area', 'scatter', 'heatmap', 'number']).optional(),
  parts: z.boolean().optional(),
  orientation: z.enum(['vertical', 'horizontal']).optional(),
  x: chartAxis.optional(),
  y: valueAxis.optional(),
  series: z.array(series).max(20).optional(),
  matrix: matrix.optional(),
  annotations: z
    .array(
      z.strictObject({
        x: axisValue,
        x_end: axisValue.optional(),
        label: text(80),
        kind: z.enum(['release', 'incident', 'note']),
        detail: text(300).optional(),
      }),
    )
    .max(20)
    .optional(),
  thresholds: z
    .array(z.strictObject({ value: finiteNumber, label: text(80), tone: z.enum(['neutral', 'warn', 'bad']) }))
    .max(5)
    .optional(),
  headline: z
    .strictObject({
      value: finiteNumber,
      unit: numberFormat.optional(),
      delta: z.strictObject({ value: finiteNumber, kind: z.enum(['pct', 'pts', 'abs']) }).optional(),
      period: text(120),
      note: text(300).optional(),
    })
    .optional(),
})
export type ChartSpec = z.infer<typeof chartShape>

const chartSpec = chartShape
  .refine(explainsError)
  .refine((spec) => hasCardContent(spec, !!spec.series?.length || !!spec.matrix?.rows.length))
  .refine(hasFittingData)
  .refine((spec) => (spec.series ?? []).every((line) => isSeriesOf(spec, line)))
  .refine((spec) => (spec.annotations ?? []).every(({ x, x_end }) => isOnAxis(x, spec) && isOnAxis(x_end ?? x, spec)))

export function isAxisValue(value: unknown, axis: ChartAxis | undefined): value is AxisValue {
  if (!axis || axis.type === 'category') return isText(value, 200)
  if (axis.type === 'number') return isFiniteNumber(value)
  if (axis.grain === 'month') return isMonth(value)
  return axis.grain === 'day' || axis.grain === 'week' ? isCalendarDate(value) : isTimestamp(value)
}

function hasFittingData({ status, mark, x, y, series, matrix }: ChartSpec): boolean {
  const lines = series ?? []
  if (matrix ? series !== undefined : mark === 'heatmap') return false
  if (lines.length > 0 && (!x || !y)) return false
  if (!areDistinct(lines.map(({ name }) => name))) return false
  if (status !== 'empty' && status !== 'error') return true
  const cells = [...lines.flatMap(({ points }) => points.map(([, value]) => value)), ...(matrix?.values.flat() ?? [])]
  return cells.every((cell) => cell === null)
}

function isSeriesOf({ status, parts, x, y }: ChartSpec, { role, points, unit, incomplete_from }: ChartSeries): boolean {
  const positions = points.map(([position]) => position)
  if (points.length === 0 && status !== 'empty' && status !== 'error') return false
  if (unit && (parts || (y && sameNumberFormat(unit, y.unit)))) return false
  if (incomplete_from !== undefined && !positions.includes(incomplete_from)) return false
  if (!positions.every((position) => isAxisValue(position, x))) return false
  if ((!x || x.grain || x.type === 'category') && !areDistinct(positions)) return false
  return points.every(([, value]) => {
    if (value === null) return true
    return (y?.scale !== 'log' || value > 0) && (!parts || value >= 0 || role === 'forecast')
  })
}

function isOnAxis(position: unknown, { x: axis }: ChartSpec): boolean {
  if (axis?.type === 'number') return isFiniteNumber(position)
  return axis?.type === 'time' && (isCalendarDate(position) || isMonth(position) || isTimestamp(position))
}

export function validateChartSpec(value: unknown): ChartSpec | null {
  return acceptedBy(chartSpec, value)
}
