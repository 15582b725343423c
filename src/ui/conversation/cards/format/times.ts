import { localZoneKey } from '#ui/base/common/times.ts'

/** Times on cards read the same everywhere: "9:05 AM", "Mar 4, 9:05 AM", "Mar 4, 2025". */

/** An ISO text or epoch milliseconds. */
export type Time = string | number

export const monthNames = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec']

export interface DateParts {
  year: number
  month: number
  day: number
  hour: number
  minute: number
  second: number
}

const formats = new Map<string, Intl.DateTimeFormat>()

const options: Intl.DateTimeFormatOptions = {
  hourCycle: 'h23',
  year: 'numeric',
  month: 'numeric',
  day: 'numeric',
  hour: 'numeric',
  minute: 'numeric',
  second: 'numeric',
}

function createFormat(timeZone: string | undefined): Intl.DateTimeFormat {
  try {
    return new Intl.DateTimeFormat('en-US', { ...options, timeZone })
  } catch {
    // A zone that this machine has never heard of.
    return new Intl.DateTimeFormat('en-US', { ...options, timeZone: 'UTC' })
  }
}

/** What a clock in the zone shows, or in the local one. */
export function readClock(time: Time, zone?: string): DateParts {
  const key = zone ?? localZoneKey()
  let format = formats.get(key)
  if (!format) formats.set(key, (format = createFormat(zone)))
  const parts: DateParts = { year: 0, month: 0, day: 0, hour: 0, minute: 0, second: 0 }
  for (const { type, value } of format.formatToParts(new Date(time))) {
    if (type in parts) parts[type as keyof DateParts] = Number(value)
  }
  return parts
}

let lastRead: { key: string; parts: DateParts } | null = null

/** All values of a card are compared with the same read time. */
function readReference(readAt: Time, zone: string | undefined): DateParts {
  const key = `${zone ?? localZoneKey()} ${readAt}`
  if (lastRead?.key !== key) lastRead = { key, parts: readClock(readAt, zone) }
  return lastRead.parts
}

const twoDigits = (value: number) => String(value).padStart(2, '0')

export function formatClock({ hour, minute, second }: DateParts, withSeconds = false): string {
  const seconds = withSeconds ? `:${twoDigits(second)}` : ''
  return `${hour % 12 || 12}:${twoDigits(minute)}${seconds} ${hour < 12 ? 'AM' : 'PM'}`
}

/** "Mar 4", and the year when it isn't the one that the reader takes for granted. */
export function formatDay({ year, month, day }: Pick<DateParts, 'year' | 'month' | 'day'>, knownYear?: number): string {
  return `${monthNames[month - 1]} ${day}${year === knownYear ? '' : `, ${year}`}`
}

/** The time alone on the day of `readAt`, unless the date is forced; else with the date before it. */
export function formatTimestamp(
  time: Time,
  readAt: Time,
  zone?: string,
  forceDate = false,
  withSeconds = false,
): string {
  const parts = readClock(time, zone)
  const read = readReference(readAt, zone)
  const clock = formatClock(parts, withSeconds)
  const isSameDay = parts.year === read.year && parts.month === read.month && parts.day === read.day
  return isSameDay && !forceDate ? clock : `${formatDay(parts, read.year)}, ${clock}`
}

/** With day and year, whatever today is. */
export function formatFullTimestamp(time: Time, zone?: string): string {
  const parts = readClock(time, zone)
  return `${formatDay(parts)}, ${formatClock(parts)}`
}

/** `date` is a calendar date such as "2026-03-04", which is the same day in every zone. */
export function formatCalendarDate(date: string, readAt: Time, zone?: string): string {
  const [year = 0, month = 1, day = 1] = date.split('-').map(Number)
  return formatDay({ year, month, day }, readReference(readAt, zone).year)
}

const oldestRelative = 45 * 86_400

/** "just now", "5 min ago", "in 3 days"; a date from 45 days on. */
export function formatRelativeTime(time: Time, readAt: Time, zone?: string): string {
  const difference = (new Date(readAt).getTime() - new Date(time).getTime()) / 1000
  const distance = Math.abs(difference)
  if (distance < 90) return 'just now'
  if (distance >= oldestRelative) return formatDay(readClock(time, zone), readReference(readAt, zone).year)
  const text = formatDistance(distance)
  return difference >= 0 ? `${text} ago` : `in ${text}`
}

function formatDistance(seconds: number): string {
  if (seconds < 3600) return `${Math.round(seconds / 60)} min`
  if (seconds < 86_400) return `${Math.round(seconds / 3600)} h`
  const days = Math.round(seconds / 86_400)
  return `${days} ${days === 1 ? 'day' : 'days'}`
}
