import {
  type LocalThreadHistory,
  localThreadHistory,
  type LocalThreadMessage,
} from '#ui/state/api/local-thread-records.ts'
import type { LocalThreadResult } from '#ui/state/delivery/control-operation.ts'

/** What a computer answered when it was asked for the conversation of a thread of this coding agent. */
export function checkThreadsReadResult({ ok, action, data }: LocalThreadResult, provider: string): LocalThreadHistory {
  const history = localThreadHistory(data)
  const isRead = action === 'threads.read' || (action === 'claude.threads.read' && provider === 'claude')
  if (!ok || !isRead || history?.thread.provider !== provider)
    throw new Error('The computer returned a different operation.')
  return history
}

const turnOf = ({ id, turn_id: turn }: LocalThreadMessage) => (turn === null ? `message:${id}` : `turn:${turn}`)

function turnsOf({ messages, active_turn: active }: LocalThreadHistory): Set<string> {
  const turns = new Set(messages.map(turnOf))
  if (active !== null) turns.add(`turn:${active}`)
  return turns
}

/** Puts the newest page in the place of what it covers. A page that touches nothing of it replaces everything. */
export function mergeNewestPage(shown: LocalThreadHistory | null, page: LocalThreadHistory): LocalThreadHistory {
  if (!shown || shown.thread.id !== page.thread.id || shown.thread.provider !== page.thread.provider) return page
  const covered = turnsOf(page)
  if (![...turnsOf(shown)].some((turn) => covered.has(turn))) return page
  const isCovered = (message: LocalThreadMessage) => covered.has(turnOf(message))
  // What stood behind that is gone: the person went back a step, or Claude Code's messages had passing names.
  const end = shown.messages.findLastIndex(isCovered)
  const kept = shown.messages.slice(0, end < 0 ? undefined : end).filter((message) => !isCovered(message))
  return { ...page, next_cursor: shown.next_cursor, messages: [...kept, ...page.messages] }
}

/** Adds the page that was read at `cursor`, unless the conversation has changed since. */
export function mergeOlderPage(
  shown: LocalThreadHistory | null,
  page: LocalThreadHistory,
  cursor: string,
): LocalThreadHistory | null {
  if (shown?.next_cursor !== cursor) return shown
  const known = new Set(shown.messages.map(({ id }) => id))
  const older = page.messages.filter(({ id }) => !known.has(id))
  return { ...shown, next_cursor: page.next_cursor, messages: [...older, ...shown.messages] }
}
