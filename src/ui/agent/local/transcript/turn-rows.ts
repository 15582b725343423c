import type { LocalAsset, LocalEvent, LocalHistory, LocalOperation } from '#shared/local-agents/records.ts'
import { localReplyText } from '#shared/local-agents/reply-text.ts'

export type ToolEvent = Extract<LocalEvent, { readonly kind: 'tool' }>

/** One turn with what came of it. */
export interface LocalTurnRow extends LocalOperation {
  readonly reply: string
  readonly tools: readonly ToolEvent[]
  readonly artifacts: readonly LocalAsset[]
  readonly failure?: string | undefined
  readonly waitingFor?: string | undefined
}

const noEvents: readonly LocalEvent[] = []

function buildRow(operation: LocalOperation, events: readonly LocalEvent[]): LocalTurnRow {
  const end = events.findLast((event) => event.kind === 'status')
  return {
    ...operation,
    reply: localReplyText(events),
    tools: events.filter((event) => event.kind === 'tool'),
    artifacts: events.flatMap((event) => (event.kind === 'artifact' ? event.asset : [])),
    status: end?.status ?? operation.status,
    failure: end?.failure,
    waitingFor: end?.waitingFor,
  }
}

interface BuiltRow {
  readonly operation: LocalOperation
  readonly size: number
  readonly row: LocalTurnRow
}

/**
 * Joins turns with their events. A turn without news keeps its row: a long conversation is built anew with each piece of
 * a reply.
 */
export function createTurnRows(): (history: LocalHistory) => readonly LocalTurnRow[] {
  let built = new Map<string, BuiltRow>()
  return ({ operations, events }) => {
    const byTurn = Map.groupBy(events, ({ operationId }) => operationId)
    const before = built
    built = new Map()
    return operations.map((operation) => {
      const own = byTurn.get(operation.id) ?? noEvents
      const known = before.get(operation.id)
      const isSame = known?.operation === operation && known.size === own.length
      const next = isSame ? known : { operation, size: own.length, row: buildRow(operation, own) }
      built.set(operation.id, next)
      return next.row
    })
  }
}

export const isActiveTurn = ({ status }: Pick<LocalOperation, 'status'>): boolean =>
  status === 'queued' || status === 'running'
