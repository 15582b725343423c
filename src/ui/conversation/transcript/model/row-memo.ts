import { changedRange, keepIfSame } from '#ui/state/conversation/lists.ts'
import type { PresentedMessage } from '#ui/state/conversation/types.ts'
import { groupTranscriptRows, hasAttachments, type MessageRow, partsOf, type TranscriptRow } from './rows.ts'
import { messageTimes } from './time-labels.ts'

type Messages = readonly PresentedMessage[]
type Rows = readonly TranscriptRow[]

/** Whether two states of a message give the same rows, with no more than other texts in them. */
function isGroupedAlike(before: PresentedMessage, after: PresentedMessage): boolean {
  const parts = partsOf(after)
  const earlier = partsOf(before)
  return (
    before.id === after.id &&
    before.role === after.role &&
    before.run_id === after.run_id &&
    before.created_at === after.created_at &&
    Boolean(before.interrupted) === Boolean(after.interrupted) &&
    hasAttachments(before) === hasAttachments(after) &&
    earlier.length === parts.length &&
    earlier.every((part, index) => {
      const other = parts[index]!
      return part === other || (part.type === 'text' && other.type === 'text' && part.id === other.id)
    })
  )
}

/** The messages that differ between two lists, by id; null when the rows have to be grouped again. */
function changedTexts(before: Messages, after: Messages): Map<string, PresentedMessage> | null {
  if (before.length !== after.length) return null
  const changed = new Map<string, PresentedMessage>()
  for (const [index, message] of after.entries()) {
    const earlier = before[index]!
    if (earlier === message) continue
    if (!isGroupedAlike(earlier, message)) return null
    changed.set(message.id, message)
  }
  return changed
}

/** The text that grows while the message streams. */
const lastText = (message: PresentedMessage) => partsOf(message).findLast(({ type }) => type === 'text')?.id

/** Whether a row shows the same of both: another text elsewhere in the message does not concern it. */
function isShownAlike(before: PresentedMessage, after: PresentedMessage): boolean {
  if (before === after) return true
  const { text: _text, parts: _parts, ...earlier } = before
  const { text: _nextText, parts: _nextParts, ...next } = after
  return keepIfSame(earlier, next) === earlier && lastText(before) === lastText(after)
}

/** Whether a message says the same as before but for its text. */
export const hasOnlyNewText = (before: PresentedMessage, after: PresentedMessage): boolean =>
  isGroupedAlike(before, after) && isShownAlike(before, after)

function withMessage(row: MessageRow, message: PresentedMessage): MessageRow {
  let hasNewText = false
  const latest = partsOf(message)
  const parts = row.parts.map((part) => {
    if (part.type !== 'text') return part
    const next = latest.find(({ id }) => id === part.id)
    if (next?.type !== 'text' || next.text === part.text) return part
    hasNewText = true
    return next
  })
  return !hasNewText && isShownAlike(row.message, message) ? row : { ...row, message, parts }
}

const isSameList = <T extends object>(before: readonly T[], after: readonly T[]) =>
  before.length === after.length && before.every((item, index) => keepIfSame(item, after[index]!) === item)

/** The earlier row when it says the same, so that its view is left alone. */
function keepRow(before: TranscriptRow | undefined, row: TranscriptRow): TranscriptRow {
  if (!before || before.type !== row.type || before.time !== row.time) return row
  if (row.type === 'tools') return isSameList((before as typeof row).tools, row.tools) ? before : row
  if (row.type === 'sources') return isSameList((before as typeof row).sources, row.sources) ? before : row
  if (row.type === 'message') {
    const { message, images, parts } = before as typeof row
    const isSame = images === row.images && isSameList(parts, row.parts) && isShownAlike(message, row.message)
    return isSame ? before : row
  }
  return keepIfSame<TranscriptRow>(before, row)
}

interface Grouped {
  readonly messages: Messages
  readonly isWorking: boolean
  readonly rows: Rows
}

/** Whether some of it may have joined a row of an earlier turn. */
const reachesBack = (message: PresentedMessage) =>
  partsOf(message).some(({ type }) => type === 'web_source' || type === 'workflow_run')

/** Where grouping can go on. A question ends every group, so nothing before the last one that stayed has changed. */
function findUnchanged(last: Grouped, messages: Messages): { readonly messages: number; readonly rows: number } {
  const { start } = changedRange(last.messages, messages)
  const place = messages.findLastIndex(({ role }, index) => index < start && role === 'user')
  const row = last.rows.findLastIndex(({ type, id }) => type === 'message' && id === messages[place]?.id)
  const isApart = row >= 0 && ![last.messages, messages].some((list) => list.slice(place).some(reachesBack))
  return isApart ? { messages: place, rows: row } : { messages: 0, rows: 0 }
}

function regroup(last: Grouped, messages: Messages, isWorking: boolean): Rows {
  const unchanged = findUnchanged(last, messages)
  const earlier = new Map(last.rows.slice(unchanged.rows).map((row) => [row.id, row]))
  const times = messageTimes(messages).slice(unchanged.messages)
  const rows = groupTranscriptRows(messages.slice(unchanged.messages), isWorking, times)
  return [...last.rows.slice(0, unchanged.rows), ...rows.map((row) => keepRow(earlier.get(row.id), row))]
}

/** Groups a list of messages that changes often. Rows keep their identity for as long as they say the same. */
export function createRowMemo(): (messages: Messages, isWorking?: boolean) => Rows {
  let last: Grouped | null = null

  const nextRows = (messages: Messages, isWorking: boolean): Rows => {
    if (!last) return groupTranscriptRows(messages, isWorking)
    const changed = last.isWorking === isWorking ? changedTexts(last.messages, messages) : null
    if (changed?.size === 0) return last.rows
    if (changed) {
      return last.rows.map((row) => {
        const message = row.type === 'message' ? changed.get(row.message.id) : undefined
        return message ? withMessage(row as MessageRow, message) : row
      })
    }
    return regroup(last, messages, isWorking)
  }

  return (messages, isWorking = false) => {
    last = { messages, isWorking, rows: nextRows(messages, isWorking) }
    return last.rows
  }
}
