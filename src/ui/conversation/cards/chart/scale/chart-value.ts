import type { NumberFormat } from '#shared/checks.ts'
import {
  currencySymbol,
  formatBytes,
  formatDecimals,
  formatDuration,
  inMilliseconds,
  trimTrailingZeros,
  withSign,
} from '../../format/numbers.ts'
import { missingValue } from '../../format/field-value.ts'

export const countUnit: NumberFormat = { kind: 'count' }

/** Short at an axis, exact in a table, in between where a single value is read. */
export type ValueMode = 'axis' | 'readout' | 'full'

export interface ValueFormat {
  mode?: ValueMode
  decimals?: number
}

export function formatChartValue(
  value: number | null | undefined,
  unit: NumberFormat,
  { mode = 'readout', decimals = 0 }: ValueFormat = {},
): string {
  if (value === null || value === undefined || !Number.isFinite(value)) return missingValue
  return withSign(value, formatAbsolute(Math.abs(value), unit, mode, decimals))
}

function formatAbsolute(value: number, unit: NumberFormat, mode: ValueMode, decimals: number): string {
  const isAxis = mode === 'axis'
  if (unit.kind === 'duration') {
    if (value === 0) return isAxis ? '0' : '0 s'
    return formatDuration(inMilliseconds(value, unit))
  }
  if (unit.kind === 'bytes') return formatBytes(value, isAxis ? decimals : 0)
  const isCompact = isAxis || (mode === 'readout' && value >= 1e6)
  const fixed = mode === 'readout' && value >= 1000 ? 0 : decimals
  const number = isCompact ? formatCompact(value, isAxis ? decimals : 0) : formatDecimals(value, fixed)
  switch (unit.kind) {
    case 'currency':
      // No money is written as "$12.5".
      return `${currencySymbol(unit.code)}${number.replace(/\.\d$/, '$&0')}`
    case 'percent':
      return `${number}%`
    case 'custom':
      return isAxis ? number : `${number} ${value === 1 && unit.one ? unit.one : unit.suffix}`
    case 'count':
      return number
  }
}

const magnitudes = [
  [1e9, 'B'],
  [1e6, 'M'],
  [1e3, 'k'],
] as const

/** "1.2M". `more` asks for decimals that a short text would leave out. */
function formatCompact(value: number, more: number): string {
  const [size, letter] = magnitudes.find(([least]) => value >= least) ?? [1, '']
  if (size === 1) return String(Number(value.toPrecision(3 + more)))
  const quotient = value / size
  return `${trimTrailingZeros(quotient.toFixed((quotient < 100 ? 1 : 0) + more))}${letter}`
}

const mostDecimals = 6

/** The texts of an axis, with as many decimals as it takes to tell them apart and to be true. */
export function formatTicks(ticks: readonly number[], unit: NumberFormat): string[] {
  const write = (decimals: number) => ticks.map((tick) => formatChartValue(tick, unit, { mode: 'axis', decimals }))
  const exact = write(mostDecimals)
  for (let decimals = 0; decimals <= mostDecimals; decimals++) {
    const texts = write(decimals)
    // A round number of bytes is not round in kilobytes.
    const isTrue = unit.kind === 'bytes' || texts.every((text, index) => text === exact[index])
    if (isTrue && new Set(texts).size === texts.length) return texts
  }
  // Durations round the more the longer they are.
  if (unit.kind === 'duration') return ticks.map((tick) => `${formatDecimals(inMilliseconds(tick, unit) / 1000, 0)} s`)
  return exact
}

/** What stands behind these digits comes from calculating, and from nobody's data. */
const significantDigits = 12

/** How many decimals the values have, as far as they are written. */
export function decimalsOf(values: Iterable<number | null>, limit = 2): number {
  let most = 0
  for (const value of values) {
    if (value === null || Number.isInteger(value)) continue
    const text = String(Number(value.toPrecision(significantDigits)))
    const [digits = '', exponent = '0'] = text.split('e')
    most = Math.max(most, (digits.split('.')[1]?.length ?? 0) - Number(exponent))
    if (most >= limit) return limit
  }
  return most
}
