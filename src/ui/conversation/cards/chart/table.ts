import type { ChartAxis, ChartSpec } from '#shared/records/cards/chart.ts'
import type { NumberFormat } from '#shared/checks.ts'
import { formatCount } from '../format/numbers.ts'
import { collectSeries, valueUnit } from './model/series-data.ts'
import { markersAt } from './readout.ts'
import { axisPosition, createKeyLabels } from './scale/axis-keys.ts'
import { decimalsOf, formatChartValue } from './scale/chart-value.ts'
import { totalsOf } from './totals.ts'
import type { ChartModel, DrawnSeries, MatrixModel, ScatterModel, SeriesModel, Values } from './types.ts'

/** The values of a chart as texts. Rows are written when they are asked for. */
export interface ChartTableData {
  columns: readonly string[]
  rowCount: number
  row(index: number): string[]
}

interface Column {
  title: string
  cell(index: number): string
}

const toTable = (rowCount: number, columns: readonly Column[]): ChartTableData => ({
  columns: columns.map(({ title }) => title),
  rowCount,
  row: (index) => columns.map(({ cell }) => cell(index)),
})

const grainTitles = { minute: 'Time', hour: 'Hour', day: 'Day', week: 'Week of', month: 'Month' }

function axisTitle({ type, grain, label }: ChartAxis): string {
  if (label) return label
  if (type === 'number') return 'x'
  return type === 'category' ? 'Category' : grain ? grainTitles[grain] : 'Time'
}

function valueColumn(title: string, values: Values, unit: NumberFormat, blank?: string): Column {
  const decimals = decimalsOf(values, 10)
  return {
    title,
    cell(index) {
      const value = values[index] ?? null
      return value === null && blank !== undefined ? blank : formatChartValue(value, unit, { mode: 'full', decimals })
    },
  }
}

function rangeColumn(title: string, lows: Values, highs: Values, unit: NumberFormat): Column {
  const decimals = decimalsOf([...lows, ...highs], 10)
  const write = (value: number) => formatChartValue(value, unit, { mode: 'full', decimals })
  return {
    title,
    cell(index) {
      const [low, high] = [lows[index] ?? null, highs[index] ?? null]
      return low === null || high === null ? '' : `${write(low)} to ${write(high)}`
    },
  }
}

export function createChartTable(spec: ChartSpec, model: ChartModel, zone: string | undefined): ChartTableData | null {
  switch (model.form) {
    case 'error':
    case 'empty':
      return null
    case 'heat':
    case 'table':
      return matrixTable(model, zone)
    case 'scatter':
      return scatterTable(spec, model, zone)
    default:
      return model.form === 'series' && model.density ? densityTable(spec, model, zone) : seriesTable(spec, zone)
  }
}

function matrixTable({ matrix }: MatrixModel, zone: string | undefined): ChartTableData {
  const { rows, cols, values, unit, row_dim = { type: 'category' }, col_dim = { type: 'category' } } = matrix
  const rowLabels = createKeyLabels(rows, row_dim, zone)
  const colLabels = createKeyLabels(cols, col_dim, zone)
  return toTable(rows.length, [
    { title: axisTitle(row_dim), cell: (index) => rowLabels.long(rows[index]!) },
    ...cols.map((col, place) =>
      valueColumn(
        colLabels.long(col),
        values.map((row) => row[place]!),
        unit,
        '',
      ),
    ),
  ])
}

function scatterTable(spec: ChartSpec, model: ScatterModel, zone: string | undefined): ChartTableData {
  const { y } = spec
  const { points, axis, names, units } = model
  const keys = [...new Set(points.map(({ x }) => x))].toSorted((first, second) => first - second)
  const places = new Map(keys.map((x, index) => [x, index]))
  const noteAt = createNotes(spec, { keys, axis })
  const labels = createKeyLabels(
    points.map(({ key }) => key),
    axis,
    zone,
  )
  const suffix = y?.unit.kind === 'custom' ? ` (${y.unit.suffix})` : ''
  const decimals = units.map((_, series) =>
    decimalsOf(
      points.filter((point) => point.series === series).map((point) => point.y),
      10,
    ),
  )
  const write = (value: number, series: number) =>
    formatChartValue(value, units[series]!, { mode: 'full', decimals: decimals[series]! })
  const columns: (Column | false)[] = [
    { title: axisTitle(axis), cell: (index) => labels.long(points[index]!.key) },
    names.length > 1 && { title: 'Series', cell: (index) => names[points[index]!.series]! },
    {
      title: `${y?.label ?? 'Value'}${suffix}`,
      cell: (index) => write(points[index]!.y, points[index]!.series),
    },
    points.some(({ range }) => range !== null) && {
      title: 'Range',
      cell(index) {
        const { range, series } = points[index]!
        return range ? `${write(range[0], series)} to ${write(range[1], series)}` : ''
      },
    },
    ...noteColumn(points.map(({ x, isIncomplete }) => noteAt(places.get(x)!, isIncomplete))),
  ]
  return toTable(
    points.length,
    columns.filter((column) => column !== false),
  )
}

function densityTable(spec: ChartSpec, model: SeriesModel, zone: string | undefined): ChartTableData {
  const { keys, axis, series, density } = model
  const [median] = series
  const noteAt = createNotes(spec, model)
  const { unit, values, ranges } = median!
  const { counts, lowest, highest } = density!
  const labels = createKeyLabels(keys, axis, zone)
  return toTable(keys.length, [
    { title: 'Span starts', cell: (index) => labels.long(keys[index]!) },
    { title: 'Values', cell: (index) => formatCount(counts[index]!) },
    valueColumn('Median', values, unit),
    valueColumn('10th pct', ranges!.lows, unit),
    valueColumn('90th pct', ranges!.highs, unit),
    valueColumn('Lowest', lowest, unit),
    valueColumn('Highest', highest, unit),
    ...noteColumn(keys.map((_, index) => noteAt(index, false))),
  ])
}

/** All series as they were sent, also those that the drawing adds together. */
function seriesTable(spec: ChartSpec, zone: string | undefined): ChartTableData {
  const data = collectSeries(
    spec,
    (spec.series ?? []).filter(({ points }) => points.length > 0),
  )
  const { keys, axis, series } = data
  const labels = createKeyLabels(keys, axis, zone)
  const isWeekTitle = axis.grain === 'week' && !axis.label
  const parts = series.filter(({ role }) => role === 'primary' || role === 'other')
  const columns: Column[] = [
    {
      title: axisTitle(axis),
      cell(index) {
        const label = labels.long(keys[index]!)
        return isWeekTitle ? label.replace('Week of ', '') : label
      },
    },
    ...series.flatMap(({ name, values, ranges, unit }) => [
      valueColumn(name, values, unit),
      ...(ranges ? [rangeColumn('Range', ranges.lows, ranges.highs, unit)] : []),
    ]),
  ]
  if (spec.parts && parts.length === 1) columns.push(shareColumn(parts[0]!))
  else if (spec.parts && parts.length > 1) columns.push(valueColumn('Total', totalsOf(parts), valueUnit(spec)))
  const noteAt = createNotes(spec, data)
  const isIncomplete = (index: number) =>
    series.some(({ incompleteFrom, values }) => index >= incompleteFrom && (values[index] ?? null) !== null)
  columns.push(...noteColumn(keys.map((_, index) => noteAt(index, isIncomplete(index)))))
  return toTable(keys.length, columns)
}

function shareColumn({ values }: DrawnSeries): Column {
  const sum = values.reduce<number>((total, value) => total + (value ?? 0), 0)
  return {
    title: 'Share',
    cell(index) {
      const value = values[index] ?? null
      return value === null || sum === 0 ? '–' : `${((value / sum) * 100).toFixed(1)}%`
    },
  }
}

/** Writes what there is to say about a key besides its values. */
function createNotes({ annotations = [] }: ChartSpec, data: Pick<SeriesModel, 'keys' | 'axis'>) {
  const markers = annotations.map((annotation) => {
    const ends = [annotation.x, annotation.x_end ?? annotation.x].map(axisPosition)
    return { annotation, start: Math.min(...ends), end: Math.max(...ends) }
  })
  return (index: number, isIncomplete: boolean) =>
    [...(isIncomplete ? ['incomplete'] : []), ...markersAt(index, data, markers)].join('; ')
}

/** None where there is nothing to say. */
const noteColumn = (notes: readonly string[]): Column[] =>
  notes.some((note) => note !== '') ? [{ title: 'Note', cell: (index) => notes[index]! }] : []
