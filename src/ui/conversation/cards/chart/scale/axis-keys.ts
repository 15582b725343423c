import type { AxisValue, ChartAxis } from '#shared/records/cards/chart.ts'
import { formatDecimals } from '../../format/numbers.ts'
import { monthNames, readClock } from '../../format/times.ts'
import { decimalsOf } from './chart-value.ts'
import { formatHour } from './time-ticks.ts'

const dayMs = 86_400_000

/** "2026-06" or "2026-06-10", which is the same day in every zone. */
export function isDate(value: AxisValue): value is string {
  return typeof value === 'string' && value.length <= 10
}

/** Where a value of a time or number axis lies. */
export function axisPosition(value: AxisValue): number {
  if (typeof value === 'number') return value
  return isDate(value) ? Date.parse(value.length < 10 ? `${value}-01` : value) : Date.parse(value)
}

/** Two ways to write an instant are one key. */
export function axisKey(value: AxisValue, { type }: ChartAxis): AxisValue {
  return type === 'time' && !isDate(value) ? axisPosition(value) : value
}

const grainMs = { minute: 60_000, hour: 3_600_000, day: dayMs, week: 7 * dayMs }

/** Where the time that a key stands for is over. */
export function keyEnd(key: AxisValue, { type, grain }: ChartAxis): number {
  const start = axisPosition(key)
  if (type !== 'time' || !grain) return start + 1
  if (grain !== 'month') return start + grainMs[grain]
  const date = new Date(start)
  return Date.UTC(date.getUTCFullYear(), date.getUTCMonth() + 1)
}

export interface KeyLabels {
  short(key: AxisValue): string
  /** For tables, tooltips and headlines. */
  long(key: AxisValue): string
}

export function createKeyLabels(keys: readonly AxisValue[], axis: ChartAxis, viewerZone?: string): KeyLabels {
  if (axis.type === 'category') return { short: String, long: String }
  if (axis.type === 'number') {
    const decimals = decimalsOf(
      keys.filter((key) => typeof key === 'number'),
      10,
    )
    const write = (key: AxisValue) => (typeof key === 'number' ? formatDecimals(key, decimals) : key)
    return { short: write, long: write }
  }
  const zone = axis.timezone ?? viewerZone
  const partsOf = (key: AxisValue) => readClock(axisPosition(key), isDate(key) ? 'UTC' : zone)
  const spansYears = keys.length > 1 && partsOf(keys[0]!).year !== partsOf(keys.at(-1)!).year
  const label = (key: AxisValue, isLong: boolean) => {
    const parts = partsOf(key)
    const month = monthNames[parts.month - 1]!
    if (isDate(key) && key.length < 10) return isLong ? `${month} ${parts.year}` : month
    const date = `${month} ${parts.day}${isLong && spansYears ? `, ${parts.year}` : ''}`
    if (isDate(key)) return isLong && axis.grain === 'week' ? `Week of ${date}` : date
    return isLong ? `${date}, ${formatHour(parts)}` : formatHour(parts)
  }
  return { short: (key) => label(key, false), long: (key) => label(key, true) }
}

/** The keys that get a label, as far as `budget` allows. For dates and categories. */
export function keyTicks(keys: readonly AxisValue[], { type, grain }: ChartAxis, budget: number): number[] {
  const all = keys.map((_, index) => index)
  const fromEnd = (step: number) => all.filter((index) => (keys.length - 1 - index) % step === 0)
  const dayOf = (index: number) => axisPosition(keys[index]!) / dayMs
  const choose = (step: number): number[] => {
    if (type !== 'time' || grain === 'week' || (grain !== 'month' && step < 7)) return fromEnd(step)
    const dateOf = (index: number) => new Date(axisPosition(keys[index]!))
    if (grain === 'month') return all.filter((index) => dateOf(index).getUTCMonth() % step === 0)
    if (step > 27) return all.filter((index) => dateOf(index).getUTCDate() === 1)
    return all.filter((index) => (dayOf(index) + 3) % step === 0)
  }
  const fits = (ticks: number[]) => ticks.length > 0 && ticks.length <= budget
  const steps = tickSteps(type, grain)
  let ticks = steps.map(choose).find(fits) ?? choose(steps.at(-1)!)
  if (ticks.length === 0) ticks = fromEnd(Math.ceil(keys.length / budget))
  while (ticks.length > budget) ticks = ticks.filter((_, index) => (ticks.length - 1 - index) % 2 === 0)
  return ticks
}

function tickSteps(type: ChartAxis['type'], grain: ChartAxis['grain']): number[] {
  if (type !== 'time') return [1, 2, 3, 5, 10]
  if (grain === 'month') return [1, 2, 3, 6, 12]
  return grain === 'week' ? [1, 2, 4, 8, 13, 26] : [1, 2, 7, 14, 28]
}
