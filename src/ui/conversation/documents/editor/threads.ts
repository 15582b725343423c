import { formatClockOrDay, formatDayAndYear } from '#ui/base/common/times.ts'

export interface ThreadComment {
  readonly id: string
  readonly author: string
  readonly authorKind: 'agent' | 'person'
  readonly body: string
  readonly createdAt: string
}

export interface CommentThread {
  /** Also the anchor in the text. */
  readonly id: string
  readonly quote: string
  readonly resolved: boolean
  readonly comments: readonly ThreadComment[]
}

export interface CommentActions {
  createThread(thread: { readonly id: string; readonly quote: string; readonly body: string }): Promise<void>
  reply(threadId: string, body: string): Promise<void>
  setResolved(threadId: string, resolved: boolean): Promise<void>
}

const maxQuote = 80

export function shortQuote(text: string): string {
  const line = text.replaceAll(/\s+/g, ' ').trim()
  return line.length > maxQuote ? `${line.slice(0, maxQuote - 3)}…` : line
}

export function commentTime(createdAt: string, now = new Date()): string {
  const date = new Date(createdAt)
  if (date.getFullYear() !== now.getFullYear()) return formatDayAndYear(date)
  return formatClockOrDay(createdAt, now)
}
