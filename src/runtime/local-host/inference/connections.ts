import { randomUUID } from 'node:crypto'
import type { InferenceConnection } from '#shared/local-agents/records.ts'
import type { Catalog } from '../storage/catalog.ts'

interface ConnectionRow {
  readonly id: string
  readonly mode: InferenceConnection['mode']
  readonly endpoint: string
  readonly model: string
  readonly vision: number
  readonly scope: string | null
}

/** What opens a connection. It stays in memory, and no answer ever holds it. */
interface Access {
  readonly key: string | null
  readonly endpoint: string
  /** Aborts when the key is taken back. */
  readonly ended: AbortController
}

export interface OpenConnection {
  readonly mode: InferenceConnection['mode']
  readonly endpoint: string
  readonly key: string | null
  readonly model: string
  readonly vision: boolean
  readonly ended: AbortSignal
}

const toConnection = (row: ConnectionRow): InferenceConnection => ({
  id: row.id,
  mode: row.mode,
  endpoint: row.endpoint,
  model: row.model,
  vision: row.vision === 1,
  ...(row.scope !== null && { scope: row.scope }),
})

export type ConnectionStore = ReturnType<typeof createConnectionStore>

/** The ways to a model. Their keys are handed over anew after each start. */
export function createConnectionStore({ sql, change }: Catalog) {
  const accesses = new Map<string, Access>()

  const find = (id: string): InferenceConnection | null => {
    const row = sql.get`SELECT * FROM connections WHERE id = ${id}` as unknown as ConnectionRow | undefined
    return row ? toConnection(row) : null
  }

  function lock(id: string): void {
    const access = accesses.get(id)
    accesses.delete(id)
    access?.ended.abort()
  }

  function unlock(id: string, key: string | null, endpoint: string): void {
    // What runs under an older key goes on, and still ends with the connection.
    accesses.set(id, { key, endpoint, ended: accesses.get(id)?.ended ?? new AbortController() })
  }

  return {
    find,
    lock,
    unlock,

    list: (): InferenceConnection[] =>
      (sql.all`SELECT * FROM connections ORDER BY rowid` as unknown as ConnectionRow[]).map(toConnection),

    findSame: ({ mode, endpoint, model, vision = false }: Omit<InferenceConnection, 'id'>) => {
      const row = sql.get`
        SELECT * FROM connections
        WHERE mode = ${mode} AND endpoint = ${endpoint} AND model = ${model} AND vision = ${Number(vision)}`
      return row ? toConnection(row as unknown as ConnectionRow) : null
    },

    findHosted: (model: string, scope: string): InferenceConnection | null => {
      const row = sql.get`
        SELECT * FROM connections WHERE mode = 'quillmar' AND model = ${model} AND scope = ${scope}`
      return row ? toConnection(row as unknown as ConnectionRow) : null
    },

    add(connection: Omit<InferenceConnection, 'id' | 'created'> & { readonly id?: string | undefined }) {
      const { id = randomUUID(), mode, endpoint, model, vision = false, scope = null } = connection
      change(
        () =>
          sql.run`
            INSERT INTO connections (id, mode, endpoint, model, vision, scope)
            VALUES (${id}, ${mode}, ${endpoint}, ${model}, ${Number(vision)}, ${scope})`,
      )
      return find(id)!
    },

    remove(id: string): boolean {
      const isRemoved = change(() => sql.run`DELETE FROM connections WHERE id = ${id}`.changes > 0)
      lock(id)
      return isRemoved
    },

    /** Null for a connection that is gone or locked. */
    open(id: string): OpenConnection | null {
      const connection = find(id)
      if (!connection) return null
      const { mode, model, vision = false } = connection
      // A model server on this computer asks for no key, so nobody unlocks it.
      if (mode === 'offline') unlock(id, null, connection.endpoint)
      const access = accesses.get(id)
      if (!access) return null
      return { mode, model, vision, key: access.key, endpoint: access.endpoint, ended: access.ended.signal }
    },

    /** Null stands for every hosted connection. */
    lockHosted(keys: readonly string[] | null): void {
      const hosted = new Set(sql.all`SELECT id FROM connections WHERE mode = 'quillmar'`.map(({ id }) => id))
      for (const [id, { key }] of [...accesses]) {
        if (hosted.has(id) && (keys === null || (key !== null && keys.includes(key)))) lock(id)
      }
    },
  }
}
