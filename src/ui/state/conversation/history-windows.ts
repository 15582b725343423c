import { dequal } from 'dequal/lite'
import type { ConversationMessage } from '#shared/records/message.ts'
import { type ChangedRange, changedRange, replaceRange } from './lists.ts'
import {
  type HistoryWindow,
  isNewerThanItsRun,
  isOlder,
  keepFinishedCompaction,
  mergeMessagesById,
  windowsOverlap,
} from './messages.ts'

/** In place of a cursor: there are older messages, but none of the known cursors names the page just before. */
export const unknownCursor = ''

export interface HistoryWindows {
  /** All known messages, oldest first; the same list until the next change. */
  messages(): readonly ConversationMessage[]
  /** Where the messages differ from what they were. */
  changeSince(earlier: readonly ConversationMessage[]): ChangedRange
  /** Names the page before the newest window; null when nothing older is left. */
  cursor(): string | null
  /** Messages are missing between the newest window and what was loaded before it. */
  hasGap(): boolean
  find(messageId: string): ConversationMessage | undefined
  /** Counts the messages that came by themselves. Whoever reads the conversation notes it before. */
  arrivals(): number
  /** A new event stream begins, whose first snapshot may be older than what comes before it. */
  streamBegins(): void
  /** The latest page: of the event stream, or read when there were so many `arrivals`. It lacks what came later. */
  snapshot(record: HistoryWindow, arrivals?: number): void
  /** Updates a message, or adds it after the one that it follows. */
  append(message: ConversationMessage, followedId?: string | null): void
  /** False when the page was not read with the present cursor. */
  prepend(page: HistoryWindow, cursor: string): boolean
}

interface Window {
  readonly messages: readonly ConversationMessage[]
  readonly older_cursor: string | null
}

const toWindow = ({ messages, older_cursor }: HistoryWindow): Window => ({
  messages: [...messages],
  older_cursor: older_cursor ?? null,
})

/** An unchanged message keeps its identity, whatever page it came with. */
const latestCopy = (known: ConversationMessage | undefined, incoming: ConversationMessage): ConversationMessage =>
  known && dequal(known, incoming) ? known : keepFinishedCompaction(known, incoming)

/** A message that follows none of the others goes to the end. */
function insertAfter(
  messages: readonly ConversationMessage[],
  message: ConversationMessage,
  followedIndex: number,
): readonly ConversationMessage[] {
  return messages.toSpliced(followedIndex < 0 ? messages.length : followedIndex + 1, 0, message)
}

/** A message that came by itself goes after the last one of its run. */
function insertInRun(
  messages: readonly ConversationMessage[],
  message: ConversationMessage,
): readonly ConversationMessage[] {
  const { run_id: runId } = message
  return insertAfter(messages, message, runId ? messages.findLastIndex(({ run_id }) => run_id === runId) : -1)
}

const isHiddenTools = ({ id }: ConversationMessage): boolean => id.startsWith('hidden-tools:')

/** The newest window's messages with a snapshot of the conversation's end in the place of its own end. */
function mergeSnapshot(
  newest: readonly ConversationMessage[],
  snapshot: readonly ConversationMessage[],
  isLater: (message: ConversationMessage) => boolean,
): readonly ConversationMessage[] {
  const snapshotIds = new Set(snapshot.map(({ id }) => id))
  const shared = newest.findIndex(({ id }) => snapshotIds.has(id))
  const others = newest.slice(shared).filter((message) => !snapshotIds.has(message.id) && !isHiddenTools(message))
  // Runs that overlap stand one after the other here, so what came before the snapshot may stand behind its beginning.
  const isBefore = (message: ConversationMessage): boolean => isOlder(message, snapshot[0]!)
  let merged: readonly ConversationMessage[] = [...newest.slice(0, shared), ...others.filter(isBefore), ...snapshot]
  for (const message of others) {
    if (isBefore(message)) continue
    if (isLater(message) || isNewerThanItsRun(message, snapshot)) merged = insertInRun(merged, message)
  }
  return merged
}

/** Where a window does not know what is before it, the page does: the window then starts with the page. */
function startWithPage(window: Window, page: Window): Window {
  if (window.older_cursor !== unknownCursor) return window
  const pageIds = new Set(page.messages.map(({ id }) => id))
  const shared = window.messages.findIndex(({ id }) => pageIds.has(id))
  return { messages: shared < 0 ? [] : window.messages.slice(shared), older_cursor: page.older_cursor }
}

function joinWindows(windows: readonly Window[]): Window[] {
  const joined = [...windows]
  while (joined.length > 1) {
    const [before, newest] = joined.slice(-2) as [Window, Window]
    if (before.messages.length === 0) joined.splice(-2, 1)
    else if (windowsOverlap(before, newest)) {
      const messages = mergeMessagesById(before.messages, newest.messages)
      joined.splice(-2, 2, { messages, older_cursor: before.older_cursor })
    } else return newest.older_cursor === null ? [newest] : joined
  }
  return joined
}

/** The loaded pieces of a conversation, joined wherever they meet. */
export function createHistoryWindows(first: HistoryWindow): HistoryWindows {
  let windows: Window[] = [toWindow(first)]
  let all: readonly ConversationMessage[] | null = null
  /** How the last append made the present list, so that nobody has to compare the two. */
  let appended: { readonly before: readonly ConversationMessage[]; readonly range: ChangedRange } | null = null
  /** What came by itself, with its number. */
  const arrived = new Map<string, number>()
  let arrivalCount = 0
  /** The arrivals when the event stream began, until its first snapshot is there. Later ones lack nothing. */
  let arrivalsAtStart = 0
  const byId = new Map<string, ConversationMessage>()
  let indexed: readonly ConversationMessage[] = []

  const newest = (): Window => windows.at(-1)!
  const change = (next: Window[]): void => {
    windows = next
    all = null
    appended = null
  }
  const messages = (): readonly ConversationMessage[] =>
    (all ??= windows.map((window) => window.messages).reduce(mergeMessagesById))
  const changeSince = (earlier: readonly ConversationMessage[]): ChangedRange =>
    appended?.before === earlier ? appended.range : changedRange(earlier, messages())
  const find = (id: string): ConversationMessage | undefined => {
    const latest = messages()
    if (latest !== indexed) {
      const { start, endBefore, endAfter } = changeSince(indexed)
      for (const message of indexed.slice(start, endBefore)) byId.delete(message.id)
      for (const message of latest.slice(start, endAfter)) byId.set(message.id, message)
      indexed = latest
    }
    return byId.get(id)
  }

  return {
    messages,
    changeSince,
    cursor: () => newest().older_cursor,
    hasGap: () => windows.length > 1,
    find,
    arrivals: () => arrivalCount,
    streamBegins() {
      arrivalsAtStart = arrivalCount
    },
    snapshot(record, arrivals) {
      const arrivalsBefore = arrivals ?? arrivalsAtStart
      const isLater = ({ id }: ConversationMessage): boolean => (arrived.get(id) ?? 0) > arrivalsBefore
      if (arrivals === undefined) {
        for (const { id } of record.messages) if (!find(id)) arrived.set(id, ++arrivalCount)
        arrivalsAtStart = Infinity
      }
      const latest = toWindow({
        ...record,
        messages: record.messages.map((message) => latestCopy(find(message.id), message)),
      })
      if (latest.older_cursor === null) {
        const ids = new Set(latest.messages.map(({ id }) => id))
        const isMissed = (message: ConversationMessage): boolean =>
          isLater(message) && !ids.has(message.id) && !isHiddenTools(message)
        return change([{ ...latest, messages: messages().filter(isMissed).reduce(insertInRun, latest.messages) }])
      }
      const current = startWithPage(newest(), latest)
      const joined = windowsOverlap(latest, current)
        ? [{ ...current, messages: mergeSnapshot(current.messages, latest.messages, isLater) }]
        : [current, latest]
      change(joinWindows([...windows.slice(0, -1), ...joined]))
    },
    append(message, followedId) {
      const known = find(message.id)
      const copy = latestCopy(known, message)
      if (copy === known) return
      if (!known) arrived.set(message.id, ++arrivalCount)
      const before = messages()
      const at = known ? windows.findLastIndex((window) => window.messages.lastIndexOf(known) >= 0) : windows.length - 1
      const window = windows[at]!
      const placed = known ?? (followedId ? find(followedId) : undefined)
      const index = placed ? window.messages.lastIndexOf(placed) : -1
      const start = known ? index : index < 0 ? window.messages.length : index + 1
      const range = { start, endBefore: known ? start + 1 : start, endAfter: start + 1 }
      change(windows.with(at, { ...window, messages: replaceRange(window.messages, range, [copy]) }))
      if (windows.length === 1) appended = { before, range }
    },
    prepend(page, cursor) {
      const { messages: current, older_cursor } = newest()
      if (older_cursor !== cursor) return false
      const next = page.older_cursor ?? null
      const longer = {
        messages: mergeMessagesById(page.messages, current),
        older_cursor: next === cursor ? null : next,
      }
      change(joinWindows([...windows.slice(0, -1), longer]))
      return true
    },
  }
}
