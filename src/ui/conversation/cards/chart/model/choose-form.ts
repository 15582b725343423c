import type { ChartSpec } from '#shared/records/cards/chart.ts'
import type { ChartModel, KeyedData } from '../types.ts'
import { chooseMatrixForm } from './matrix-form.ts'
import { chooseScatterForm, isScatter } from './scatter-form.ts'
import { axisOf, collectSeries, distinctUnits, seriesTones, thresholdNote } from './series-data.ts'
import { arrangeSeries } from './series-form.ts'

/** Decides how a chart is drawn at a width. The agent may ask for a mark; whether it fits is decided here. */
export function chooseChartForm(spec: ChartSpec, width: number): ChartModel {
  const { status, mark = 'auto', matrix, parts = false } = spec
  if (status === 'error') return { form: 'error', notes: [], why: 'the data could not be read' }
  const series = (spec.series ?? []).filter(({ points }) => points.length > 0)
  const valueCount = series.reduce((sum, { points }) => sum + points.filter(([, y]) => y !== null).length, 0)
  const hasCells = matrix?.values.some((row) => row.some((cell) => cell !== null)) ?? false
  if (status === 'empty' || (valueCount === 0 && !hasCells)) return { form: 'empty', notes: [], why: 'no values' }
  if (matrix && valueCount === 0) return chooseMatrixForm(matrix, width)

  const wish = mark === 'auto' ? 'auto' : `asked for ${mark}`
  if (mark !== 'number' && valueCount > 1 && isScatter(spec)) return chooseScatterForm(spec, series, width, wish)

  const data = collectSeries(spec, series)
  if (mark === 'number' || valueCount === 1) {
    const [line, ...others] = data.series.filter(({ role }) => role === 'primary')
    if (!line || line.last < 0 || others.length > 0) {
      return { form: 'numbers', ...data, notes: [], why: `${wish}; each series is its latest value` }
    }
    const why =
      valueCount === 1
        ? 'one value is a number and a sentence, not a chart'
        : `${wish}; the series becomes a small trend line`
    return { form: 'number', ...data, notes: [], why }
  }
  if (axisOf(spec).type === 'category') {
    if (parts && data.series.length === 1) return chooseShareForm(data)
    if (spec.orientation !== 'vertical' || !labelsFit(data, width)) return chooseBarForm(spec, data, wish)
  }
  return arrangeSeries(spec, data, width)
}

function labelsFit({ keys }: KeyedData, width: number): boolean {
  const longest = Math.max(...keys.map((key) => String(key).length))
  return longest * 6.4 < (width - 40) / keys.length
}

const quietTones = { other: 'mute', comparison: 'control', target: 'muted', forecast: 'muted' } as const

/** Gives the series that count their colours, in order. */
function colourPrimaries(data: KeyedData): KeyedData {
  let count = 0
  const series = data.series.map((line) => {
    const tone = line.role === 'primary' ? seriesTones[count++ % seriesTones.length]! : quietTones[line.role]
    return { ...line, tone }
  })
  return { ...data, series }
}

function chooseShareForm(data: KeyedData): ChartModel {
  const [whole] = data.series
  const missing = whole!.values.filter((value) => value === null).length
  const known = `so the total and shares are of the ${whole!.values.length - missing} known parts.`
  const notes =
    missing === 0
      ? []
      : [missing === 1 ? `One part has no value, ${known}` : `${missing} parts have no value, ${known}`]
  const why = 'parts of one whole across categories: one split bar with a ranked list, never a pie'
  return { form: 'share', ...colourPrimaries(data), notes, why }
}

function chooseBarForm(spec: ChartSpec, data: KeyedData, wish: string): ChartModel {
  const notes: string[] = []
  const units = distinctUnits(data.series.map(({ unit }) => unit))
  if (units.length > 1) notes.push('Each unit has its own scale, so bars compare only within a unit.')
  const missing = thresholdNote(spec, units)
  if (missing) notes.push(missing)
  const why = `${wish}; categories are horizontal bars so their labels can be read`
  return { form: 'hbar', ...colourPrimaries(data), notes, why }
}
