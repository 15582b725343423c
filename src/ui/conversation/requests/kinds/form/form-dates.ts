import { formatCalendarDate, formatTimestamp } from '../../../cards/format/times.ts'

export const isZoned = (value: string) => /(?:Z|[+-]\d\d:\d\d)$/i.test(value)
const two = (value: number) => String(value).padStart(2, '0')

/** The time as a clock on this computer's wall shows it. */
export function toWallTime(value: string): string {
  if (!isZoned(value)) return value
  const time = new Date(value)
  // While somebody types a year, its first digits are one too.
  const year = String(time.getFullYear()).padStart(4, '0')
  const day = `${year}-${two(time.getMonth() + 1)}-${two(time.getDate())}`
  const seconds = time.getSeconds()
  return `${day}T${two(time.getHours())}:${two(time.getMinutes())}${seconds ? `:${two(seconds)}` : ''}`
}

/** A time that meant a moment keeps meaning one. Another stays what the clock on the wall shows. */
export function fromWallTime(typed: string, isMoment: boolean): string | null {
  if (typed === '') return null
  return isMoment ? new Date(typed).toISOString() : typed
}

/** "Jun 20, 9:00 AM" */
export function formatFormDateTime(value: string, readAt: string): string {
  if (isZoned(value)) return formatTimestamp(value, readAt, undefined, true)
  const clock = formatTimestamp(`${value}Z`, `${value}Z`, 'UTC')
  return `${formatCalendarDate(value.slice(0, 10), readAt)}, ${clock}`
}
