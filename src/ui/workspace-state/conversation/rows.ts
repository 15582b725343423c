import type { ConversationMessage } from '#shared/records/message.ts'
import { inputRow } from './inputs.ts'
import { changedRange, keepIfSame, replaceRange } from './lists.ts'
import { orderMessages } from './order-messages.ts'
import { replyRow } from './replies.ts'
import type { ConversationState } from './state.ts'
import type { PresentedMessage } from './types.ts'

type Rows = readonly PresentedMessage[]

export interface ArrangedRows {
  readonly rows: Rows
  /** The positions of the only rows that differ from the last time; null when more than texts has changed. */
  readonly changed: readonly number[] | null
}

/** The service's messages as rows. A row is made anew only when its message, id or reveal mark changes. */
function createServiceRows({ history, ids }: ConversationState): () => Rows {
  let messages: readonly ConversationMessage[] = []
  let rows: Rows = []

  const toRow = (message: ConversationMessage): PresentedMessage => {
    const id = ids.rowOf(message.id)
    const isRevealed = ids.isRevealed(id) || ids.isRevealed(message.id)
    const hasImages = (message.images?.length ?? 0) > 0
    if (id === message.id && !isRevealed && !hasImages) return message
    return { ...message, id, ...(hasImages && { nativeId: message.id }), ...(isRevealed && { revealText: true }) }
  }

  return () => {
    const latest = history.messages()
    if (latest !== messages) {
      const range = changedRange(messages, latest)
      const { start, endBefore, endAfter } = range
      const known = new Map(messages.slice(start, endBefore).map((message, index) => [message, rows[start + index]!]))
      const entered = latest.slice(start, endAfter).map((message) => known.get(message) ?? toRow(message))
      rows = replaceRange(rows, range, entered)
      messages = latest
    }
    for (const changedId of ids.takeChanged()) {
      const index = messages.findLastIndex(({ id }) => id === changedId)
      const row = messages[index] && keepIfSame(rows[index], toRow(messages[index]))
      if (row && row !== rows[index]) rows = rows.with(index, row)
    }
    return rows
  }
}

/** What the service has not made a message of yet. */
function clientOnlyRows({ record, inputs, replies, runs, ids }: ConversationState): PresentedMessage[] {
  const optimistic = [...inputs.values()].map(inputRow)
  const shown = new Set(optimistic.map(({ id }) => id))
  const held = (record.pending_inputs ?? [])
    .map((message): PresentedMessage => ({
      ...message,
      id: ids.rowOf(message.id),
      ...(message.images?.length && { nativeId: message.id }),
    }))
    .filter(({ id }) => !shown.has(id))
  const streamed = [...replies.all()]
    .filter(({ text }) => text !== '')
    .map((reply) => replyRow(reply, runs, ids.isRevealed(reply.id)))
  return [...held, ...optimistic, ...streamed]
}

/**
 * A message that was not confirmed before this client was there comes after all that the service has, whenever that is
 * read: it has no place among them yet.
 */
function isUnplaced({ inputs, ids }: ConversationState, row: PresentedMessage): boolean {
  // The service's own copy may be there before the receipt; then it has the row, and its place.
  if (row.run_id !== undefined || ids.isTaken(row.id)) return false
  return inputs.values().some(({ isRestored, rowId }) => isRestored && rowId === row.id)
}

const isSamePlace = (before: PresentedMessage, after: PresentedMessage | undefined): boolean =>
  before.id === after?.id && before.run_id === after.run_id && before.created_at === after.created_at

/** All rows in their order. While only texts change, the order is not worked out again. */
export function createRows(state: ConversationState): () => ArrangedRows {
  const order = orderMessages()
  const serviceRows = createServiceRows(state)
  let base: Rows = []
  let clientOnly: Rows = []
  let rows: Rows = []

  return () => {
    const latestBase = serviceRows()
    const earlier = clientOnly
    clientOnly = clientOnlyRows(state).map((row, index) => keepIfSame(earlier[index], row))
    const hasSamePlaces =
      latestBase === base &&
      earlier.length === clientOnly.length &&
      earlier.every((row, index) => isSamePlace(row, clientOnly[index]))
    if (!hasSamePlaces) {
      base = latestBase
      const unplaced = clientOnly.filter((row) => isUnplaced(state, row))
      rows = order(base, unplaced.length > 0 ? clientOnly.filter((row) => !unplaced.includes(row)) : clientOnly)
      if (unplaced.length > 0) rows = [...rows, ...unplaced]
      return { rows, changed: null }
    }
    const changed: number[] = []
    for (const [index, row] of earlier.entries()) {
      const at = row === clientOnly[index] ? -1 : rows.lastIndexOf(row)
      if (at < 0) continue
      rows = rows.with(at, clientOnly[index]!)
      changed.push(at)
    }
    return { rows, changed }
  }
}
