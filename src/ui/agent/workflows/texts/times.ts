import { lazily } from '#shared/lazily.ts'
import { formatRunSeconds } from './numbers.ts'

export interface TimeText {
  readonly kind: 'relative' | 'absolute'
  readonly text: string
  /** The full date and time. */
  readonly title: string
}

const relative = lazily(() => new Intl.RelativeTimeFormat(undefined, { numeric: 'auto' }))
const absolute = lazily(() => new Intl.DateTimeFormat(undefined, { dateStyle: 'medium', timeStyle: 'short' }))
const full = lazily(() => new Intl.DateTimeFormat(undefined, { dateStyle: 'full', timeStyle: 'long' }))

const timeOf = (time: string | null | undefined): number => (time ? Date.parse(time) : Number.NaN)

/** Within a day the distance from now, else the date. Null without a valid time. */
export function relativeTimeText(time: string | null | undefined, now: number): TimeText | null {
  const at = timeOf(time)
  if (Number.isNaN(at)) return null
  const title = full().format(at)
  const seconds = (at - now) / 1000
  if (Math.abs(seconds) > 86_400) return { kind: 'absolute', text: absolute().format(at), title }
  const format = () => {
    if (Math.abs(seconds) < 60) return relative().format(0, 'second')
    return Math.abs(seconds) < 3600
      ? relative().format(Math.round(seconds / 60), 'minute')
      : relative().format(Math.round(seconds / 3600), 'hour')
  }
  return { kind: 'relative', text: format(), title }
}

/** How long something took. Null until it has ended. */
export function runDuration(start: string | null | undefined, end: string | null | undefined): string | null {
  const seconds = Math.floor((timeOf(end) - timeOf(start)) / 1000)
  return Number.isNaN(seconds) ? null : formatRunSeconds(seconds)
}
