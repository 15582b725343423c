import type { ConversationMessage } from '#shared/records/message.ts'

/** A copy that still shows a compaction running is older than one that shows how it ended. */
export function keepFinishedCompaction(
  earlier: ConversationMessage | null | undefined,
  incoming: ConversationMessage,
): ConversationMessage {
  const has = (message: ConversationMessage, isRunning: boolean): boolean =>
    message.parts?.some((part) => part.type === 'compaction' && (part.status === 'running') === isRunning) ?? false
  return earlier && has(incoming, true) && has(earlier, false) ? earlier : incoming
}

export function mergeMessagesById(
  earlier: readonly ConversationMessage[],
  later: readonly ConversationMessage[],
): ConversationMessage[] {
  const merged = new Map(earlier.map((message) => [message.id, message]))
  for (const message of later) merged.set(message.id, keepFinishedCompaction(merged.get(message.id), message))
  return [...merged.values()]
}

function timeOf(message: ConversationMessage): number | null {
  const time = Date.parse(message.created_at ?? '')
  return Number.isNaN(time) ? null : time
}

export function latestMessageTime(messages: readonly ConversationMessage[]): number | null {
  let latest: number | null = null
  for (const message of messages) {
    const time = timeOf(message)
    if (time !== null && (latest === null || time > latest)) latest = time
  }
  return latest
}

export function isOlder(message: ConversationMessage, other: ConversationMessage): boolean {
  return (timeOf(message) ?? Infinity) < (timeOf(other) ?? -Infinity)
}

export function isNewerThanItsRun(message: ConversationMessage, messages: readonly ConversationMessage[]): boolean {
  const time = timeOf(message)
  if (time === null) return true
  const ofRun = message.run_id ? messages.filter(({ run_id }) => run_id === message.run_id) : []
  const latest = latestMessageTime(ofRun.length > 0 ? ofRun : messages)
  return latest === null || time > latest
}

export interface HistoryWindow {
  readonly messages: readonly ConversationMessage[]
  readonly older_cursor?: string | null
}

export function windowsOverlap(first: HistoryWindow, second: HistoryWindow): boolean {
  const ids = new Set(first.messages.map(({ id }) => id))
  return second.messages.some(({ id }) => ids.has(id))
}

/**
 * The id of the placed message that `message` follows by its time; '' when it goes before all of them, null when time
 * says nothing.
 */
export function timeAnchor(message: ConversationMessage, placed: readonly ConversationMessage[]): string | null {
  const time = timeOf(message)
  if (time === null) return null
  let hasTimes = false
  for (let index = placed.length - 1; index >= 0; index--) {
    const placedTime = timeOf(placed[index]!)
    if (placedTime === null) continue
    if (placedTime <= time) return placed[index]!.id
    hasTimes = true
  }
  return hasTimes ? '' : null
}

export function isPlainText(message: ConversationMessage): boolean {
  return !message.schema_version || (message.parts?.every(({ type }) => type === 'text') ?? true)
}

/** One text of several, with a blank line between those that are not blank. */
export function joinParagraphs(texts: readonly string[]): string {
  return texts.filter((text) => text.trim() !== '').join('\n\n')
}

/** Everything that the agent said in a run. */
export function answerText(answers: readonly ConversationMessage[]): string {
  return joinParagraphs(answers.map(({ text }) => text))
}
