import { lazily } from '#shared/lazily.ts'

/* Every time that a person reads, but for those on cards, which look the same to everybody. */

type Time = string | number | Date | null | undefined

function timeOf(time: Time): number | null {
  if (time === null || time === undefined || time === '') return null
  const value = new Date(time).getTime()
  return Number.isNaN(value) ? null : value
}

/** How long ago `time` was, in a few characters: "now", "5m", "3h", "2d". Null without a valid time. */
export function formatShortAge(time: Time, now: number): string | null {
  const from = timeOf(time)
  if (from === null) return null
  const exact = Math.max(0, now - from) / 60_000
  if (exact < 1) return 'now'
  const minutes = Math.round(exact)
  if (minutes < 60) return `${minutes}m`
  const hours = Math.round(minutes / 60)
  return hours < 24 ? `${hours}h` : `${Math.round(hours / 24)}d`
}

const relativeTime = lazily(() => new Intl.RelativeTimeFormat(undefined, { numeric: 'auto' }))

/** The distance from now in the reader's words, such as "5 minutes ago" or "tomorrow". Null without a valid time. */
export function formatTimeFromNow(time: Time, now = Date.now()): string | null {
  const at = timeOf(time)
  if (at === null) return null
  const ahead = at - now
  // What has happened just now lies ahead of a clock that only counts the minutes.
  const minutes = ahead > 0 && ahead < 60_000 ? 0 : Math.round(ahead / 60_000)
  if (Math.abs(minutes) < 60) return relativeTime().format(minutes, 'minute')
  const hours = Math.round(minutes / 60)
  if (Math.abs(hours) < 24) return relativeTime().format(hours, 'hour')
  return relativeTime().format(Math.round(hours / 24), 'day')
}

/** A laptop that travels changes its zone while the program runs. Two dates tell zones apart, summer time included. */
export function localZoneKey(): string {
  const offset = (month: number) => new Date(2026, month, 1).getTimezoneOffset()
  return `local ${offset(0)} ${offset(6)}`
}

/** Writes times in the reader's time zone and form; nothing for what is no time. */
export function timeFormat(options: Intl.DateTimeFormatOptions): (time: Time) => string {
  let made: { readonly zone: string; readonly format: Intl.DateTimeFormat } | undefined
  return (time) => {
    const at = timeOf(time)
    if (at === null) return ''
    const zone = localZoneKey()
    if (made?.zone !== zone) made = { zone, format: new Intl.DateTimeFormat(undefined, options) }
    return made.format.format(at)
  }
}

export const clockParts = { hour: 'numeric', minute: '2-digit' } as const
export const dayParts = { month: 'short', day: 'numeric' } as const

/** "4:43 PM" */
export const formatClock = timeFormat(clockParts)
/** "Jun 3" */
export const formatDay = timeFormat(dayParts)
/** "Jun 3, 2030" */
export const formatDayAndYear = timeFormat({ ...dayParts, year: 'numeric' })
/** "Jun 3, 4:43 PM" */
export const formatDayAndClock = timeFormat({ ...dayParts, ...clockParts })
/** "Jun 3, 2030, 4:43 PM" */
export const formatDateAndClock = timeFormat({ dateStyle: 'medium', timeStyle: 'short' })
const formatWhole = timeFormat({ dateStyle: 'full', timeStyle: 'long' })

export const isSameDay = (time: string | number | Date, other: number | Date): boolean =>
  new Date(time).toDateString() === new Date(other).toDateString()

/** Of today the hour, of other days the date. */
export const formatClockOrDay = (time: string | number, now: number | Date = Date.now()): string =>
  (isSameDay(time, now) ? formatClock : formatDay)(time)

export interface TimeText {
  readonly kind: 'relative' | 'absolute'
  readonly text: string
  /** The full date and time. */
  readonly title: string
}

/** Within a day the distance from now, else the date. Null without a valid time. */
export function relativeTimeText(time: Time, now: number): TimeText | null {
  const at = timeOf(time)
  if (at === null) return null
  const title = formatWhole(at)
  const distance = Math.abs(at - now)
  if (distance > 86_400_000) return { kind: 'absolute', text: formatDateAndClock(at), title }
  return {
    kind: 'relative',
    text: distance < 60_000 ? relativeTime().format(0, 'second') : formatTimeFromNow(at, now)!,
    title,
  }
}
