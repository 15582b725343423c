import { lazily } from '#shared/lazily.ts'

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
  const minutes = Math.round((at - now) / 60_000)
  if (Math.abs(minutes) < 60) return relativeTime().format(minutes, 'minute')
  const hours = Math.round(minutes / 60)
  if (Math.abs(hours) < 24) return relativeTime().format(hours, 'hour')
  return relativeTime().format(Math.round(hours / 24), 'day')
}
