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

/** With the messages that have come since a page was read, it may be too long for the cache, which then gets its end. */
export function newestForCache(record: ConversationRecord): ConversationRecord {
  if (record.messages.length <= maxMessages) return record
  return { ...record, messages: record.messages.slice(-maxMessages), older_cursor: unknownCursor }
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
    return { runId: undefined, keep: (read) => ({ ...read, run: cached }) }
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
