import { isObject, type JsonObject } from '#shared/checks.ts'
import type { ProposalStarts } from '#ui/state/api/workflow-records.ts'
import { capitalized, eventKindLabel, severityLabel, triggerSourceLabel, uncapitalized } from './origins.ts'

const weekDays = ['Sunday', 'Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday']

const units = [
  [86_400, 'day'],
  [3600, 'hour'],
  [60, 'minute'],
] as const

/** What follows "Every": "day", "2 hours", "90 seconds". */
export function intervalWords(seconds: number): string {
  const [size, unit] = units.find(([each]) => seconds % each === 0) ?? [1, 'second']
  const count = seconds / size
  return count === 1 && unit !== 'second' ? unit : `${count} ${unit}s`
}

/** Words for the schedules that people use; any other cron expression says itself best. */
export function describeSchedule(schedule: JsonObject): string {
  const { type, seconds, expression } = schedule
  if (type === 'interval' && typeof seconds === 'number') return `Every ${intervalWords(seconds)}`
  if (type !== 'cron' || typeof expression !== 'string') return 'On a schedule'
  return cronWords(expression.trim().split(/\s+/)) ?? expression
}

function cronWords([minute = '', hour = '', dayOfMonth, month, weekDay = '', ...rest]: readonly string[]) {
  if (rest.length > 0 || !/^\d+$/.test(minute) || dayOfMonth !== '*' || month !== '*') return null
  const minutes = minute.padStart(2, '0')
  if (hour === '*') return weekDay === '*' ? `Every hour at :${minutes}` : null
  if (!/^\d+$/.test(hour)) return null
  const day =
    weekDay === '*' ? 'day' : weekDay === '1-5' ? 'weekday' : /^[0-6]$/.test(weekDay) ? weekDays[Number(weekDay)] : null
  return day && `Every ${day} at ${hour}:${minutes}`
}

/** "PST"; the zone's own name when nobody has a shorter one. */
export function timeZoneShortName(zone: string, at = new Date()): string {
  try {
    const parts = new Intl.DateTimeFormat('en-US', { timeZone: zone, timeZoneName: 'short' }).formatToParts(at)
    return parts.find(({ type }) => type === 'timeZoneName')?.value ?? zone
  } catch {
    return zone
  }
}

export interface StartDescription {
  /** A path on the service's web site. */
  readonly logo: string | null
  readonly schedule: boolean
  readonly title: string
  readonly detail: string | null
}

/** These name their events by words of their own. */
const ownWords = new Map([
  ['github', 'GitHub'],
  ['ostrel', 'Ostrel'],
])
const withLogo = new Set(['sentry', 'github', 'slack'])

const eventKindWords = (kind: string): string =>
  capitalized(kind.replace(/^(?:github|ostrel)\./, '').replaceAll(/[._]/g, ' '))

/** What starts a proposed workflow. */
export function describeProposalStart(starts: ProposalStarts): StartDescription {
  if (starts.kind === 'schedule') {
    const schedule = isObject(starts.schedule) ? starts.schedule : {}
    const zone = schedule.timezone
    const detail = typeof zone === 'string' ? timeZoneShortName(zone) : null
    return { logo: null, schedule: true, title: describeSchedule(schedule), detail }
  }
  if (starts.found === false) {
    return { logo: null, schedule: false, title: 'An event subscription', detail: 'No longer exists' }
  }
  const source = starts.source || 'signals'
  const own = ownWords.get(source)
  const label = source === 'signals' ? '' : `${own ?? triggerSourceLabel(source)} `
  const kinds = (starts.event_kinds ?? []).map((kind) => uncapitalized((own ? eventKindWords : eventKindLabel)(kind)))
  return {
    logo: withLogo.has(source) ? `/integrations/${source}.svg` : null,
    schedule: false,
    title: `On each ${label}${kinds.join(' or ') || (own ? 'event' : 'signal')}`,
    detail: starts.min_severity ? severityLabel(starts.min_severity) : null,
  }
}
