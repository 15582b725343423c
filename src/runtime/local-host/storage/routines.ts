import type { Catalog } from './catalog.ts'

export interface StoredRoutine {
  readonly id: string
  readonly threadId: string
  readonly text: string
  readonly intervalMinutes: number
  readonly isEnabled: boolean
  /** Runs that nobody could make in time. */
  readonly missed: number
  readonly nextAt: number
  readonly lastAt: number | null
  /** The turn of the last run. */
  readonly lastTurn: string | null
}

interface RoutineRow extends Omit<StoredRoutine, 'threadId' | 'isEnabled'> {
  readonly conversation: string
  readonly enabled: number
}

const toRoutine = ({ conversation, enabled, ...row }: RoutineRow): StoredRoutine => ({
  ...row,
  threadId: conversation,
  isEnabled: enabled === 1,
})

export function createRoutineStore({ sql }: Catalog) {
  const all = (rows: unknown): StoredRoutine[] => (rows as RoutineRow[]).map(toRoutine)
  return {
    ofConversation: (threadId: string): StoredRoutine[] =>
      all(sql.all`SELECT * FROM routines WHERE conversation = ${threadId} ORDER BY rowid`),

    find(id: string): StoredRoutine | null {
      const row = sql.get`SELECT * FROM routines WHERE id = ${id}` as unknown as RoutineRow | undefined
      return row ? toRoutine(row) : null
    },

    enabled: (): StoredRoutine[] => all(sql.all`SELECT * FROM routines WHERE enabled = 1`),

    /** Adds it, or writes what has changed. */
    save({ id, threadId, text, intervalMinutes, isEnabled, missed, nextAt, lastAt, lastTurn }: StoredRoutine): void {
      sql.run`
        INSERT INTO routines (id, conversation, text, intervalMinutes, enabled, missed, nextAt, lastAt, lastTurn)
        VALUES (${id}, ${threadId}, ${text}, ${intervalMinutes}, ${Number(isEnabled)}, ${missed}, ${nextAt}, ${lastAt},
          ${lastTurn})
        ON CONFLICT (id) DO UPDATE SET
          conversation = excluded.conversation, text = excluded.text, intervalMinutes = excluded.intervalMinutes,
          enabled = excluded.enabled, missed = excluded.missed, nextAt = excluded.nextAt, lastAt = excluded.lastAt,
          lastTurn = excluded.lastTurn`
    },

    /** Whether there was one. */
    remove: (id: string): boolean => Number(sql.run`DELETE FROM routines WHERE id = ${id}`.changes) > 0,
  }
}
