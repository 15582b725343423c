/** "59s", "1m 5s", "2h 10m". */
export function formatRunSeconds(seconds: number): string {
  const whole = Math.max(0, Math.round(seconds))
  if (whole < 60) return `${whole}s`
  const minutes = Math.floor(whole / 60)
  if (minutes < 60) return joined(`${minutes}m`, whole % 60, 's')
  return joined(`${Math.floor(minutes / 60)}h`, minutes % 60, 'm')
}

/** How long something took. Null until it has ended. */
export function runDuration(start: string | null | undefined, end: string | null | undefined): string | null {
  const seconds = Math.floor((Date.parse(end ?? '') - Date.parse(start ?? '')) / 1000)
  return Number.isNaN(seconds) ? null : formatRunSeconds(seconds)
}

const joined = (first: string, rest: number, unit: string) => (rest > 0 ? `${first} ${rest}${unit}` : first)

/** What was spent: small amounts need three decimals to say anything. */
export const formatUsd = (amount: number): string => `$${amount.toFixed(amount < 1 ? 3 : 2)}`

/** What was spent so far, where some of it may not be counted yet. */
export const costText = ({ spent_usd, cost_complete }: { spent_usd: number; cost_complete: boolean }): string =>
  `${formatUsd(spent_usd)}${cost_complete ? '' : '+'}`

/** A limit as somebody wrote it. */
export const formatLimitUsd = (amount: number): string =>
  Number.isInteger(amount)
    ? `$${amount}`
    : `$${amount.toLocaleString('en-US', { minimumFractionDigits: 2, maximumFractionDigits: 6 })}`
