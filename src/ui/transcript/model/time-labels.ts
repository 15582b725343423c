import { lazily } from '#shared/lazily.ts'
import type { ConversationMessage } from '#shared/records/message.ts'

const pauseWorthALabel = 30 * 60_000

function endOfDay(time: number): number {
  const date = new Date(time)
  return new Date(date.getFullYear(), date.getMonth(), date.getDate() + 1).getTime()
}

/** For each message its time, when a new day or a pause of half an hour came before it; else null. */
export function messageTimes(messages: readonly Pick<ConversationMessage, 'created_at'>[]): (string | null)[] {
  let latest = -Infinity
  let nextDay = -Infinity
  return messages.map(({ created_at }) => {
    const time = created_at ? Date.parse(created_at) : Number.NaN
    if (!created_at || Number.isNaN(time) || time <= latest) return null
    const isLabelled = time - latest >= pauseWorthALabel || time >= nextDay
    latest = time
    if (time >= nextDay) nextDay = endOfDay(time)
    return isLabelled ? created_at : null
  })
}

const dateFormat = (options: Intl.DateTimeFormatOptions) => lazily(() => new Intl.DateTimeFormat(undefined, options))

const clock = dateFormat({ hour: 'numeric', minute: '2-digit' })
const day = dateFormat({ month: 'short', day: 'numeric' })
const dayAndYear = dateFormat({ month: 'short', day: 'numeric', year: 'numeric' })
const whole = dateFormat({ dateStyle: 'full', timeStyle: 'medium' })

function dayName(date: Date, now: Date): string {
  if (date.toDateString() === now.toDateString()) return 'Today'
  const yesterday = new Date(now.getFullYear(), now.getMonth(), now.getDate() - 1)
  if (date.toDateString() === yesterday.toDateString()) return 'Yesterday'
  return (date.getFullYear() === now.getFullYear() ? day : dayAndYear)().format(date)
}

/** "Today 09:12", "Jun 3 14:05": in the reader's time zone and form. */
export function formatMessageTime(time: string, now: number): string {
  const date = new Date(time)
  return `${dayName(date, new Date(now))} ${clock().format(date)}`
}

export function formatWholeTime(time: string): string {
  return whole().format(new Date(time))
}
