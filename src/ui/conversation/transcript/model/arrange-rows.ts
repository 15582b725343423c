import { changedRange, keepIfSame } from '#ui/state/conversation/lists.ts'
import type { TranscriptRow } from './rows.ts'
import { isAgentSide, isIncoming, isRepeatedSender, type Viewer } from './senders.ts'

/** A row with all that its view needs to know of the rows around it. */
export interface ArrangedRow {
  readonly row: TranscriptRow
  readonly isAgentSide: boolean
  /** The agent's picture and name stand here. */
  readonly startsRun: boolean
  /** The first row of a message that shows something of it. */
  readonly startsMessage: boolean
  readonly isIncoming: boolean
  readonly isRepeatedSender: boolean
  /** How it comes into view, when it is newer than the conversation that was opened. */
  readonly arrival: 'send' | 'arrive' | null
}

type Rows = readonly TranscriptRow[]
type MaybeViewer = Viewer | null | undefined

/** Begins at `start`, which is 0 or follows a message. */
export function arrangeRows(rows: Rows, viewer: MaybeViewer, firstArrival = Infinity, start = 0): ArrangedRow[] {
  /** The last row that shows something, and whether a time stands after it. */
  let previous = rows[start - 1]
  let hasTimeBetween = false
  let previousMessageId = previous?.type === 'message' ? previous.message.id : undefined

  return rows.slice(start).map((row, place) => {
    const message = row.type === 'message' ? row.message : undefined
    const neighbour = previous?.type === 'message' ? previous.message : undefined
    const isOnAgentSide = !message || isAgentSide(message)
    const isFromOther = message !== undefined && isIncoming(message, viewer)
    const isHead =
      !previous || hasTimeBetween || row.time !== null || neighbour?.role === 'user' || neighbour?.role === 'system'
    const isVisible = row.type !== 'continuation'
    const isSent = message?.role === 'user' && !isOnAgentSide && !isFromOther
    const arranged: ArrangedRow = {
      row,
      isAgentSide: isOnAgentSide,
      startsRun: isHead && isVisible && isOnAgentSide && message?.role !== 'system',
      startsMessage: message !== undefined && message.id !== previousMessageId,
      isIncoming: isFromOther,
      isRepeatedSender: message !== undefined && isRepeatedSender(message, neighbour, viewer),
      arrival: !isVisible || start + place < firstArrival ? null : isSent ? 'send' : 'arrive',
    }
    if (isVisible) previous = row
    hasTimeBetween = !isVisible && (hasTimeBetween || row.time !== null)
    previousMessageId = message?.id ?? previousMessageId
    return arranged
  })
}

/** Whether a changed row leaves its neighbours, and what is known of it, as they are. */
function isPlacedAlike(before: TranscriptRow, after: TranscriptRow): boolean {
  if (before.id !== after.id || before.type !== after.type || before.time !== after.time) return false
  if (before.type !== 'message' || after.type !== 'message') return true
  const [first, second] = [before.message, after.message]
  return (
    first.role === second.role &&
    first.sender === second.sender &&
    first.relay_source === second.relay_source &&
    first.thread_messages === second.thread_messages
  )
}

/** Behind the last message before the first difference: nothing further up matters to what follows it. */
function placeToGoOn(before: Rows, after: Rows): number {
  const { start } = changedRange(before, after)
  return after.findLastIndex(({ type }, index) => index < start && type === 'message') + 1
}

/** Arranges rows that change often. What stays the same keeps its identity. */
export function createArrangement(): (rows: Rows, viewer: MaybeViewer, firstArrival: number) => readonly ArrangedRow[] {
  let last: { rows: Rows; viewer: MaybeViewer; firstArrival: number; arranged: readonly ArrangedRow[] } | null = null

  const replaceChanged = (rows: Rows): ArrangedRow[] | null => {
    if (rows.length !== last!.rows.length) return null
    const next = [...last!.arranged]
    for (const [index, row] of rows.entries()) {
      const earlier = next[index]!
      if (earlier.row === row) continue
      if (!isPlacedAlike(earlier.row, row)) return null
      next[index] = { ...earlier, row }
    }
    return next
  }

  return (rows, viewer, firstArrival) => {
    const isSameView = last?.viewer === viewer && last?.firstArrival === firstArrival
    if (last && isSameView && last.rows === rows) return last.arranged
    let arranged: readonly ArrangedRow[] | null = last && isSameView ? replaceChanged(rows) : null
    if (!arranged) {
      const start = last && isSameView ? placeToGoOn(last.rows, rows) : 0
      const kept = last?.arranged ?? []
      const earlier = new Map(kept.slice(start).map((item) => [item.row, item]))
      const next = arrangeRows(rows, viewer, firstArrival, start)
      arranged = [...kept.slice(0, start), ...next.map((item) => keepIfSame(earlier.get(item.row), item))]
    }
    last = { rows, viewer, firstArrival, arranged }
    return arranged
  }
}
