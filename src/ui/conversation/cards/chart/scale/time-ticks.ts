import { type DateParts, formatClock, monthNames, readClock } from '../../format/times.ts'

export interface Tick {
  /** A place on the axis. */
  at: number
  text: string
}

const hourMs = 3_600_000
const dayMs = 24 * hourMs
const quarterMs = hourMs / 4
const monthSteps = [1, 2, 3, 6, 12, 24, 60, 120, 240, 600, 1200]
const hourSteps = [1, 2, 3, 6, 12, 24, 48, 72, 168, 336, 720]

/** Round times between two instants, at most `budget` of them, as a clock in the zone shows them. */
export function timeTicks(start: number, end: number, zone: string | undefined, budget: number): Tick[] {
  const hours = (end - start) / hourMs
  if (hours / 720 > budget) {
    const step = monthSteps.find((months) => hours / 730 / months <= budget) ?? monthSteps.at(-1)!
    return monthTicks(start, end, step)
  }
  const step = hourSteps.find((candidate) => hours / candidate <= budget) ?? hourSteps.at(-1)!
  return hourTicks(start, end, zone, step)
}

function monthTicks(start: number, end: number, step: number): Tick[] {
  const ticks: Tick[] = []
  const first = new Date(start)
  const startMonth = first.getUTCFullYear() * 12 + first.getUTCMonth()
  for (let month = (Math.floor(startMonth / step) + 1) * step; ; month += step) {
    const year = Math.floor(month / 12)
    const at = Date.UTC(year, month % 12)
    if (at > end || Number.isNaN(at)) return ticks
    const name = monthNames[month % 12]!
    const hasYear = month % 12 === 0 || ticks.length === 0
    ticks.push({ at, text: step >= 12 ? String(year) : hasYear ? `${name} ${year}` : name })
  }
}

function hourTicks(start: number, end: number, zone: string | undefined, step: number): Tick[] {
  const localTime = createLocalTime(zone)
  const ticks: Tick[] = []
  // Some zones are off by a quarter of an hour.
  for (let at = Math.ceil(start / quarterMs) * quarterMs; at <= end; at += quarterMs) {
    const local = localTime(at)
    if (local % hourMs !== 0) continue
    const hour = (local % dayMs) / hourMs
    const day = Math.floor(local / dayMs)
    // Weeks begin on Monday.
    const isRound = step < 24 ? hour % step === 0 : hour === 0 && (day + 3) % (step / 24) === 0
    if (isRound) ticks.push({ at, text: hour === 0 ? formatDate(local) : formatHour({ hour, minute: 0 }) })
  }
  return ticks
}

function formatDate(local: number): string {
  const date = new Date(local)
  return `${monthNames[date.getUTCMonth()]} ${date.getUTCDate()}`
}

/** "3 PM", "3:30 PM" */
export function formatHour({ hour, minute }: Pick<DateParts, 'hour' | 'minute'>): string {
  return formatClock({ year: 0, month: 0, day: 0, hour, minute, second: 0 }).replace(':00', '')
}

function offsetAt(time: number, zone: string | undefined): number {
  const { year, month, day, hour, minute, second } = readClock(time, zone)
  return Date.UTC(year, month - 1, day, hour, minute, second) - Math.floor(time / 1000) * 1000
}

/** What the clock shows, as if it were in UTC. The calendar is asked once a day, and more on days that change it. */
function createLocalTime(zone: string | undefined): (time: number) => number {
  const offsets = new Map<number, number>()
  const dayOffset = (day: number) => {
    let offset = offsets.get(day)
    if (offset === undefined) offsets.set(day, (offset = offsetAt(day * dayMs, zone)))
    return offset
  }
  return (time) => {
    const day = Math.floor(time / dayMs)
    const offset = dayOffset(day)
    return time + (offset === dayOffset(day + 1) ? offset : offsetAt(time, zone))
  }
}
