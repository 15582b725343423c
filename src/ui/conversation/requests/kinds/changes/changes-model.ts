import { isAnyText } from '#shared/checks.ts'
import type { ChangesItem, ChangesSpec, FieldChange } from '#shared/records/changes.ts'

/** Many like changes fold away. What deserves a look of its own stays. */
export function foldChangeItems(items: readonly ChangesItem[]): { shown: ChangesItem[]; folded: ChangesItem[] } {
  const isNotable = ({ irreversible, flag, included }: ChangesItem) =>
    irreversible !== undefined || flag !== undefined || included === false
  const others = items.filter((item) => !isNotable(item))
  const weight = others.reduce((sum, { changes }) => sum + (changes?.length ?? 2), 0)
  if (items.length === 1 || (others.length <= 3 && weight <= 6)) return { shown: [...items], folded: [] }
  return { shown: items.filter(isNotable), folded: others }
}

/** The one field that all items change: its name then stands above the column. */
export function sharedChangeField(items: readonly ChangesItem[]): string | null {
  const field = items[0]?.changes?.[0]?.field
  const isShared =
    items.length > 1 && items.every(({ changes }) => changes?.length === 1 && changes[0]!.field === field)
  return isShared ? (field ?? null) : null
}

export function initialTicks({ items }: ChangesSpec): string[] {
  return items.filter(({ included }) => items.length === 1 || included !== false).map(({ id }) => id)
}

export function isLongStatement(text: string): boolean {
  return !isAnyText(text, 280) || text.split('\n').length > 4
}

const exact: Intl.NumberFormatOptions = { maximumFractionDigits: 20 }

/** The number with all its digits: nobody should approve a rounded one. */
export function formatExactNumber(value: number, unit: FieldChange['unit']): string {
  const amount = Math.abs(value)
  const plain = amount.toLocaleString('en-US', exact)
  const sign = value < 0 ? '−' : ''
  switch (unit?.kind) {
    case 'currency': {
      const options = { style: 'currency', currency: unit.code, currencyDisplay: 'narrowSymbol' } as const
      return sign + amount.toLocaleString('en-US', { ...options, minimumFractionDigits: 0, ...exact })
    }
    case 'percent':
      return `${sign}${plain}%`
    case 'duration':
      return `${sign}${plain} ${unit.base}`
    case 'bytes':
      return `${sign}${plain} ${amount === 1 ? 'byte' : 'bytes'}`
    case 'custom':
      return `${sign}${plain} ${amount === 1 && unit.one ? unit.one : unit.suffix}`
    default:
      return sign + plain
  }
}

/** "Jun 10, 2026, 9:14:05 AM GMT+2", with as much of the second as is known. */
export function formatExactTime(value: string): string {
  const digits = Math.min(3, /\.(\d+)/.exec(value)?.[1]?.length ?? 0)
  return new Date(value).toLocaleString('en-US', {
    month: 'short',
    day: 'numeric',
    year: 'numeric',
    hour: 'numeric',
    minute: '2-digit',
    second: '2-digit',
    timeZoneName: 'short',
    ...(digits > 0 && { fractionalSecondDigits: digits as 1 | 2 | 3 }),
  })
}

export const lowerFirst = (text: string) => text.charAt(0).toLowerCase() + text.slice(1)
