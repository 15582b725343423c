import type {
  LocalAsset,
  LocalEvent,
  LocalEventContent,
  LocalHistory,
  LocalOperation,
  LocalTurnStatus,
} from '#shared/local-agents/records.ts'
import { localReplyText } from '#shared/local-agents/reply-text.ts'
import type { Catalog } from './catalog.ts'

interface TurnRow {
  readonly position: number
  readonly id: string
  readonly conversation: string
  readonly text: string
  readonly attachments: string
  readonly status: LocalTurnStatus
  readonly native: string | null
}

interface EventRow {
  readonly cursor: number
  readonly turn: string
  readonly content: string
}

export interface StoredTurn extends LocalOperation {
  readonly position: number
  readonly attachments: readonly LocalAsset[]
}

export interface NewTurn {
  readonly id: string
  readonly threadId: string
  readonly text: string
  readonly attachments: readonly LocalAsset[]
}

/** How a turn stands, with what the person is told about it. */
export interface TurnState {
  readonly status: LocalTurnStatus
  readonly failure?: string | undefined
  readonly waitingFor?: 'rate-limit' | undefined
}

export interface AnsweredTurn extends StoredTurn {
  readonly reply: string
}

const toTurn = (row: TurnRow): StoredTurn => ({
  id: row.id,
  threadId: row.conversation,
  text: row.text,
  status: row.status,
  position: row.position,
  attachments: JSON.parse(row.attachments) as LocalAsset[],
  ...(row.native !== null && { nativeTurnId: row.native }),
})

const toEvent = ({ cursor, turn, content }: EventRow): LocalEvent => ({
  cursor,
  operationId: turn,
  ...(JSON.parse(content) as LocalEventContent),
})

const mostTurnsOfPage = 40
const mostTextOfPage = 4_000_000
const mostEventsOfAnswer = 2_000

export type TurnStore = ReturnType<typeof createTurnStore>

export function createTurnStore({ sql }: Catalog) {
  const contentsOf = (turn: string): LocalEventContent[] =>
    sql.all`SELECT content FROM events WHERE turn = ${turn} ORDER BY cursor`.map(
      ({ content }) => JSON.parse(content as string) as LocalEventContent,
    )

  function find(id: string): StoredTurn | null {
    const row = sql.get`SELECT * FROM turns WHERE id = ${id}` as unknown as TurnRow | undefined
    return row ? toTurn(row) : null
  }

  function addEvent({ id, threadId }: Pick<LocalOperation, 'id' | 'threadId'>, event: LocalEventContent): void {
    sql.run`
      INSERT INTO events (conversation, turn, kind, content)
      VALUES (${threadId}, ${id}, ${event.kind}, ${JSON.stringify(event)})`
  }

  /**
   * Leaves one text in place of hundreds of pieces. It takes the last one's cursor and replaces what came before, so it
   * reads right for whoever has seen none of the pieces, some, or all.
   */
  function joinReply(turn: string): void {
    const pieces = sql.all`SELECT cursor, content FROM events WHERE turn = ${turn} AND kind = 'text' ORDER BY cursor`
    if (pieces.length < 2) return
    const last = pieces.at(-1)!.cursor as number
    const text = localReplyText(pieces.map(({ content }) => JSON.parse(content as string) as LocalEventContent))
    sql.run`DELETE FROM events WHERE turn = ${turn} AND kind = 'text' AND cursor < ${last}`
    sql.run`UPDATE events SET content = ${JSON.stringify({ kind: 'text', text, replace: true })} WHERE cursor = ${last}`
  }

  /** The newest turns before a place that make up one page, the newest first. */
  function pageBefore(threadId: string, before: number): StoredTurn[] {
    const rows = sql.all`
      SELECT turns.*, (SELECT total(length(content)) FROM events WHERE turn = turns.id) AS size FROM turns
      WHERE conversation = ${threadId} AND position < ${before}
      ORDER BY position DESC LIMIT ${mostTurnsOfPage}` as unknown as (TurnRow & { readonly size: number })[]
    let size = 0
    return rows
      .filter((row, place) => (size += row.size + row.text.length) <= mostTextOfPage || place === 0)
      .map(toTurn)
  }

  return {
    find,
    addEvent,

    /** Takes a message; its turn waits until somebody begins it. */
    add(turn: NewTurn): StoredTurn {
      const { id, threadId, text, attachments } = turn
      sql.run`
        INSERT INTO turns (id, conversation, text, attachments, status)
        VALUES (${id}, ${threadId}, ${text}, ${JSON.stringify(attachments)}, 'queued')`
      addEvent(turn, { kind: 'status', status: 'queued' })
      return find(id)!
    },

    setState(turn: Pick<LocalOperation, 'id' | 'threadId'>, state: TurnState): void {
      sql.run`UPDATE turns SET status = ${state.status} WHERE id = ${turn.id}`
      if (state.status !== 'queued' && state.status !== 'running') joinReply(turn.id)
      addEvent(turn, { kind: 'status', ...state })
    },

    saveNativeId({ id }: Pick<LocalOperation, 'id'>, nativeId: string): void {
      sql.run`UPDATE turns SET native = ${nativeId} WHERE id = ${id}`
    },

    /** By way of their index: in search of them, each start would read every message, and fail at a damaged one. */
    unfinished: (status: 'queued' | 'running'): StoredTurn[] =>
      (
        sql.all`
          SELECT * FROM turns INDEXED BY unfinished_turns
          WHERE status IN ('queued', 'running') AND status = ${status} ORDER BY position` as unknown as TurnRow[]
      ).map(toTurn),

    /** Turns of which nobody knows yet under which name the runtime keeps them. */
    withoutNativeId: (threadId: string): Pick<StoredTurn, 'id'>[] =>
      sql.all`
        SELECT id FROM turns WHERE conversation = ${threadId} AND native IS NULL AND status <> 'queued'`.map(
        ({ id }) => ({
          id: id as string,
        }),
      ),

    /** Every file that was sent in the conversation. */
    filesIn: (threadId: string): LocalAsset[] =>
      sql.all`
        SELECT DISTINCT value FROM turns, json_each(turns.attachments) WHERE conversation = ${threadId}`.map(
        ({ value }) => JSON.parse(value as string) as LocalAsset,
      ),

    isWorkingIn: (threadId: string): boolean =>
      sql.get`
        SELECT 1 FROM turns WHERE conversation = ${threadId} AND status IN ('queued', 'running') LIMIT 1` !== undefined,

    nextQueued(threadId: string): StoredTurn | null {
      const row = sql.get`
        SELECT * FROM turns INDEXED BY unfinished_turns
        WHERE conversation = ${threadId} AND status IN ('queued', 'running') AND status = 'queued'
        ORDER BY position LIMIT 1` as unknown as TurnRow | undefined
      return row ? toTurn(row) : null
    },

    /** Nobody can tell how a turn ended, so nothing may follow it. */
    hasUnknown: (threadId: string): boolean =>
      sql.get`SELECT 1 FROM turns WHERE conversation = ${threadId} AND status = 'unknown' LIMIT 1` !== undefined,

    history(threadId: string, before = Number.MAX_SAFE_INTEGER): LocalHistory {
      const operations = pageBefore(threadId, before).toReversed()
      const first = operations[0]?.position ?? 0
      const last = operations.at(-1)?.position ?? 0
      const events = sql.all`
        SELECT events.* FROM turns JOIN events ON events.turn = turns.id
        WHERE turns.conversation = ${threadId} AND position BETWEEN ${first} AND ${last}
        ORDER BY cursor` as unknown as EventRow[]
      const older = sql.get`SELECT 1 FROM turns WHERE conversation = ${threadId} AND position < ${first} LIMIT 1`
      return { operations, events: events.map(toEvent), next: older ? first : null }
    },

    eventsAfter(threadId: string, cursor: number, withOperations: boolean): LocalEvent[] {
      const events = (
        sql.all`
          SELECT cursor, turn, content FROM events WHERE conversation = ${threadId} AND cursor > ${cursor}
          ORDER BY cursor LIMIT ${mostEventsOfAnswer}` as unknown as EventRow[]
      ).map(toEvent)
      if (!withOperations) return events
      // Once for each turn is enough, and its text may be long.
      const lastOfTurn = new Map(events.map((event) => [event.operationId, event]))
      return events.map((event) =>
        lastOfTurn.get(event.operationId) === event ? { ...event, operation: find(event.operationId)! } : event,
      )
    },

    /** The turns before a place, the newest first, each read only when it is asked for. */
    *answeredBefore(threadId: string, before = Number.MAX_SAFE_INTEGER): Generator<AnsweredTurn> {
      for (let position = before; ;) {
        const row = sql.get`
          SELECT * FROM turns WHERE conversation = ${threadId} AND position < ${position}
          ORDER BY position DESC LIMIT 1` as unknown as TurnRow | undefined
        if (!row) return
        position = row.position
        yield { ...toTurn(row), reply: localReplyText(contentsOf(row.id)) }
      }
    },
  }
}
