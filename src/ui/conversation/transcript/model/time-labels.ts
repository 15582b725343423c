import { formatClock, formatDay, formatDayAndYear, isSameDay, timeFormat } from '#ui/base/common/times.ts'
import type { PresentedMessage } from '#ui/state/conversation/types.ts'

const pauseWorthALabel = 30 * 60_000

function endOfDay(time: number): number {
  const date = new Date(time)
  return new Date(date.getFullYear(), date.getMonth(), date.getDate() + 1).getTime()
}

type Timed = Pick<PresentedMessage, 'created_at' | 'run_id' | 'startedAt'>

/**
 * An answer that nobody asked for has its time from the start, so that its text is not pushed down when it is complete.
 * Elsewhere the time stands at the question.
 */
function timeOf({ created_at, run_id, startedAt }: Timed, before: Timed | undefined): string | undefined {
  if (created_at || startedAt === undefined) return created_at
  const isUnasked = !before || (before.created_at !== undefined && before.run_id !== run_id)
  return isUnasked ? new Date(startedAt).toISOString() : undefined
}

/** For each message its time, when a new day or a pause of half an hour came before it; else null. */
export function messageTimes(messages: readonly Timed[]): (string | null)[] {
  let latest = -Infinity
  let nextDay = -Infinity
  return messages.map((message, index) => {
    const createdAt = timeOf(message, messages[index - 1])
    const time = createdAt ? Date.parse(createdAt) : Number.NaN
    if (!createdAt || Number.isNaN(time) || time <= latest) return null
    const isLabelled = time - latest >= pauseWorthALabel || time >= nextDay
    latest = time
    if (time >= nextDay) nextDay = endOfDay(time)
    return isLabelled ? createdAt : null
  })
}

function dayName(date: Date, now: Date): string {
  if (isSameDay(date, now)) return 'Today'
  const yesterday = new Date(now.getFullYear(), now.getMonth(), now.getDate() - 1)
  if (isSameDay(date, yesterday)) return 'Yesterday'
  return (date.getFullYear() === now.getFullYear() ? formatDay : formatDayAndYear)(date)
}

/** "Today 09:12", "Jun 3 14:05": in the reader's time zone and form. */
export function formatMessageTime(time: string, now: number): string {
  const date = new Date(time)
  return `${dayName(date, new Date(now))} ${formatClock(date)}`
}

export const formatWholeTime = timeFormat({ dateStyle: 'full', timeStyle: 'medium' })
