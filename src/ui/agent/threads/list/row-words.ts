import { clockParts, dayParts, formatClock, formatDay, formatTimeFromNow, timeFormat } from '#ui/base/common/times.ts'
import type { AgentThread } from '#ui/state/api/clients/threads.ts'
import { executionLabel } from '../places/execution-words.ts'

const formatWeekday = timeFormat({ weekday: 'short' })
const formatWake = timeFormat({ weekday: 'short', ...dayParts, ...clockParts })

const midnight = (time: number) => new Date(time).setHours(0, 0, 0, 0)

/** When a snoozed thread comes back, in one word. Null without a valid time. */
export function wakeLabel(until: string | null | undefined, now: number): string | null {
  const time = until ? Date.parse(until) : NaN
  if (Number.isNaN(time)) return null
  const days = Math.round((midnight(time) - midnight(now)) / 86_400_000)
  if (days <= 0) return formatClock(time)
  if (days === 1) return 'Tomorrow'
  return (days < 7 ? formatWeekday : formatDay)(time)
}

export const wakeTime = (until: string | null | undefined): string | null => formatWake(until) || null

/** A conversation without a name of its own is called that. */
export const parentTitleOf = ({ parent_conversation_title: title }: AgentThread): string | null =>
  title && title !== 'Conversation' ? title : null

/** Where an open thread came from, where it runs, and how it stands. */
export function threadDetailLine(thread: AgentThread, now: number): string {
  const { parent_conversation_id: parentId, parent_conversation_title: parent, execution } = thread
  return [
    parentId && `From ${parent || 'another conversation'}`,
    execution && executionLabel(execution, thread.title),
    thread.has_active_run ? 'Working' : formatTimeFromNow(thread.updated_at, now),
  ]
    .filter(Boolean)
    .join(' · ')
}
