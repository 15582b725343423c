import type { NumberFormat } from '#shared/checks.ts'

/** Numbers on cards read the same everywhere: American grouping, and a real minus sign. */
const minus = '−'

const formats = new Map<string, Intl.NumberFormat>()

function numberFormat(key: string, options: Intl.NumberFormatOptions): Intl.NumberFormat {
  let format = formats.get(key)
  if (!format) formats.set(key, (format = new Intl.NumberFormat('en-US', options)))
  return format
}

/** Puts the sign before the text of the absolute value, unless rounding has left nothing but zeros. */
export function withSign(value: number, text: string): string {
  return value < 0 && /[1-9]/.test(text) ? `${minus}${text}` : text
}

/** "1.50" to "1.5", "2.0" to "2". Texts without a point stay. */
export function trimTrailingZeros(text: string): string {
  return text.includes('.') ? text.replace(/\.?0+$/, '') : text
}

const fixed = (value: number, decimals: number) => trimTrailingZeros(value.toFixed(decimals))

/** "1,234.57" */
export function formatCount(value: number): string {
  return withSign(value, numberFormat('grouped', { maximumFractionDigits: 2 }).format(Math.abs(value)))
}

/** Grouped, with exactly this many decimals. */
export function formatDecimals(value: number, decimals: number): string {
  const format = numberFormat(`decimals ${decimals}`, {
    minimumFractionDigits: decimals,
    maximumFractionDigits: decimals,
  })
  return withSign(value, format.format(Math.abs(value)))
}

/** "840 ms", "1.5 s", "2m 3s", "1h 4m", "3d 2h" */
export function formatDuration(milliseconds: number): string {
  if (milliseconds < 1000) return `${Number(milliseconds.toPrecision(3))} ms`
  if (milliseconds < 60_000) return `${fixed(milliseconds / 1000, milliseconds < 10_000 ? 2 : 1)} s`
  const seconds = Math.round(milliseconds / 1000)
  if (seconds < 3600) return twoUnits(seconds, 60, 'm', 's')
  const minutes = Math.round(seconds / 60)
  if (minutes < 1440) return twoUnits(minutes, 60, 'h', 'm')
  return twoUnits(Math.round(minutes / 60), 24, 'd', 'h')
}

function twoUnits(count: number, size: number, large: string, small: string): string {
  const rest = count % size
  return `${Math.floor(count / size)}${large}${rest > 0 ? ` ${rest}${small}` : ''}`
}

const byteUnits = ['B', 'KB', 'MB', 'GB', 'TB']

/** "512 B", "1.5 KB", "100 KB". `more` asks for decimals that are usually left out. */
export function formatBytes(bytes: number, more = 0): string {
  const step = bytes < 1 ? 0 : Math.min(byteUnits.length - 1, Math.floor(Math.log2(bytes) / 10))
  const value = bytes / 1024 ** step
  return `${fixed(value, (step > 0 && value < 100 ? 1 : 0) + more)} ${byteUnits[step]}`
}

function formatCurrency(value: number, code: string): string {
  const decimals = Number.isInteger(value) ? 0 : 2
  return numberFormat(`${code} ${decimals}`, {
    style: 'currency',
    currency: code,
    currencyDisplay: 'narrowSymbol',
    minimumFractionDigits: decimals,
    maximumFractionDigits: decimals,
  }).format(value)
}

/** The narrow symbol alone, such as "$" or "CHF". */
export function currencySymbol(code: string): string {
  return formatCurrency(0, code).replace(/[\d\s]/g, '')
}

export function inMilliseconds(value: number, unit: { base: 'ms' | 's' }): number {
  return unit.base === 's' ? value * 1000 : value
}

function formatAbsolute(value: number, unit: NumberFormat | undefined): string {
  switch (unit?.kind) {
    case 'percent':
      return `${fixed(value, 1)}%`
    case 'currency':
      return formatCurrency(value, unit.code)
    case 'duration':
      return value === 0 ? '0 s' : formatDuration(inMilliseconds(value, unit))
    case 'bytes':
      return formatBytes(value)
    case 'custom':
      return `${formatCount(value)} ${value === 1 && unit.one ? unit.one : unit.suffix}`
    default:
      return formatCount(value)
  }
}

/** "12.5%", "$40", "1.5 s", "3 seats" */
export function formatUnitValue(value: number, unit: NumberFormat | undefined): string {
  return withSign(value, formatAbsolute(Math.abs(value), unit))
}
