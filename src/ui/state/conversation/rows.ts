import type { ConversationMessage } from '#shared/records/message.ts'
import { inputRow } from './inputs.ts'
import { type ChangedRange, keepIfSame, replaceRange } from './lists.ts'
import { orderMessages } from './order-messages.ts'
import { replyRow } from './replies.ts'
import type { ConversationState } from './state.ts'
import type { PresentedMessage } from './types.ts'

type Rows = readonly PresentedMessage[]

export interface ArrangedRows {
  readonly rows: Rows
  /** Where the rows differ from the last time; null when only comparing them can tell. */
  readonly changed: ChangedRange | null
}

/** The service's messages as rows. A row is made anew only when its message, id or reveal mark changes. */
function createServiceRows({ history, ids }: ConversationState): () => ArrangedRows {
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
    let changed: ChangedRange | null = null
    if (latest !== messages) {
      changed = history.changeSince(messages)
      const { start, endBefore, endAfter } = changed
      const known = new Map(messages.slice(start, endBefore).map((message, index) => [message, rows[start + index]!]))
      const entered = latest.slice(start, endAfter).map((message) => known.get(message) ?? toRow(message))
      rows = replaceRange(rows, changed, entered)
      messages = latest
    }
    for (const changedId of ids.takeChanged()) {
      const message = history.find(changedId)
      if (!message) continue
      const index = messages.lastIndexOf(message)
      const row = keepIfSame(rows[index], toRow(message))
      if (row === rows[index]) continue
      rows = rows.with(index, row)
      changed = null
    }
    return { rows, changed }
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
  const order = orderMessages(state.ids.isShown)
  const serviceRows = createServiceRows(state)
  let base: Rows = []
  let clientOnly: Rows = []
  let rows: Rows = []

  return () => {
    const service = serviceRows()
    const earlier = clientOnly
    clientOnly = clientOnlyRows(state).map((row, index) => keepIfSame(earlier[index], row))
    const hasSamePlaces =
      service.rows === base &&
      earlier.length === clientOnly.length &&
      earlier.every((row, index) => isSamePlace(row, clientOnly[index]))
    if (!hasSamePlaces) {
      base = service.rows
      const unplaced = clientOnly.filter((row) => isUnplaced(state, row))
      rows = order(base, unplaced.length > 0 ? clientOnly.filter((row) => !unplaced.includes(row)) : clientOnly)
      if (unplaced.length > 0) rows = [...rows, ...unplaced]
      return { rows, changed: earlier.length === 0 && clientOnly.length === 0 ? service.changed : null }
    }
    let start = rows.length
    let end = 0
    for (const [index, row] of earlier.entries()) {
      const at = row === clientOnly[index] ? -1 : rows.lastIndexOf(row)
      if (at < 0) continue
      rows = rows.with(at, clientOnly[index]!)
      start = Math.min(start, at)
      end = Math.max(end, at + 1)
    }
    return { rows, changed: { start, endBefore: end, endAfter: end } }
  }
}
