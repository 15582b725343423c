import { isBlank, jsonBytes } from '#shared/checks.ts'
import type { ConversationMessage } from '#shared/records/message.ts'
import { unknownCursor } from './history-windows.ts'
import { isTerminalStatus } from './runs.ts'
import type { ConversationRecord, ConversationRun } from './types.ts'

const maxMessages = 80
const maxBytes = 512 * 1024

/** The conversation when it is small enough to be kept in the cache file. */
export function cacheableConversation(record: ConversationRecord | null | undefined): ConversationRecord | null {
  return record && record.messages.length <= maxMessages && jsonBytes(record) <= maxBytes ? record : null
}

/** Messages never change in place, so each is measured once. */
const messageBytes = new WeakMap<ConversationMessage, number>()

/**
 * A page of long messages, or with those that have come since it was read, may be too large for the cache, which then
 * gets its end: without it, nothing would tell of the agent's next replies.
 */
export function newestForCache(record: ConversationRecord): ConversationRecord {
  const { messages } = record
  // One more for the comma that the last message lacks.
  let room = maxBytes - jsonBytes({ ...record, messages: [] }) + 1
  let start = messages.length
  while (start > 0 && messages.length - start < maxMessages) {
    room -= messageBytes.getOrInsertComputed(messages[start - 1]!, jsonBytes) + 1
    if (room < 0) break
    start--
  }
  // A last message that is too large by itself is left to the service.
  if (start === 0 || start === messages.length) return record
  return { ...record, messages: messages.slice(start), older_cursor: unknownCursor }
}

export interface SettledRun {
  /** The run to ask the service for. */
  readonly runId: string | undefined
  /** Puts a known outcome back into a read that may no longer report it. */
  keep(read: ConversationRecord): ConversationRecord
}

export function carrySettledRun(
  runId: string | null | undefined,
  cached: ConversationRun | null | undefined,
): SettledRun {
  if (runId && cached?.run_id === runId && isTerminalStatus(cached.status)) {
    const isNewer = ({ run }: ConversationRecord) => run != null && run.run_id !== runId
    return { runId: undefined, keep: (read) => (isNewer(read) ? read : { ...read, run: cached }) }
  }
  return { runId: runId ?? undefined, keep: (read) => read }
}

export function latestReply({
  messages,
}: {
  readonly messages: readonly ConversationMessage[]
}): ConversationMessage | null {
  return messages.findLast(({ role, text }) => role === 'assistant' && !isBlank(text)) ?? null
}
