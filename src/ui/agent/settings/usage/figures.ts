import { lazily } from '#shared/lazily.ts'

const money = lazily(() => new Intl.NumberFormat('en-US', { minimumFractionDigits: 2, maximumFractionDigits: 2 }))
const day = lazily(() => new Intl.DateTimeFormat('en-US', { month: 'short', day: 'numeric', timeZone: 'UTC' }))

/** `isComplete` is false while some of it has no price yet. */
export function formatCost(dollars: number, isComplete = true): string {
  const amount = dollars > 0 && dollars < 0.01 ? '<$0.01' : `$${money().format(dollars)}`
  return isComplete ? amount : `${amount}+`
}

const scaled = (value: number): string =>
  value >= 100 ? String(Math.round(value)) : value.toFixed(1).replace(/\.0$/, '')

export function formatTokens(tokens: number): string {
  if (tokens < 1000) return String(tokens)
  const thousands = tokens / 1000
  return Math.round(thousands) < 1000 ? `${scaled(thousands)}K` : `${scaled(tokens / 1_000_000)}M`
}

export function formatShare(part: number, whole: number): string {
  const percent = whole === 0 ? 0 : (part / whole) * 100
  return `${percent.toFixed(percent > 0 && percent < 10 ? 1 : 0)}%`
}

/** Calendar dates have no time zone, so they are read and written in one. */
export const formatDay = (date: string): string => day().format(new Date(`${date}T00:00:00Z`))
