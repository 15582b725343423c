import type { LocalAgentRecord } from '#shared/local-agents/records.ts'
import { compareLocalAgents } from '#shared/local-agents/roster-order.ts'
import type { Catalog } from './catalog.ts'

interface AgentRow {
  readonly id: string
  readonly name: string
  readonly folder: string
  readonly runtime: string
  readonly instructions: string
  readonly position: number | null
}

const toAgent = (row: AgentRow): LocalAgentRecord => ({
  id: row.id,
  name: row.name,
  folder: row.folder,
  runtime: JSON.parse(row.runtime) as LocalAgentRecord['runtime'],
  instructions: row.instructions,
  ...(row.position !== null && { rosterPosition: row.position }),
})

export type AgentStore = ReturnType<typeof createAgentStore>

export function createAgentStore({ sql }: Catalog) {
  return {
    list: (): LocalAgentRecord[] =>
      (sql.all`SELECT * FROM agents` as unknown as AgentRow[]).map(toAgent).toSorted(compareLocalAgents),

    find(id: string): LocalAgentRecord | null {
      const row = sql.get`SELECT * FROM agents WHERE id = ${id}` as unknown as AgentRow | undefined
      return row ? toAgent(row) : null
    },

    save({ id, name, folder, runtime, instructions }: LocalAgentRecord): void {
      const runtimeJson = JSON.stringify(runtime)
      sql.run`
        INSERT INTO agents (id, name, folder, runtime, instructions)
        VALUES (${id}, ${name}, ${folder}, ${runtimeJson}, ${instructions})
        ON CONFLICT (id) DO UPDATE SET
          name = excluded.name, folder = excluded.folder,
          runtime = excluded.runtime, instructions = excluded.instructions`
    },

    arrange(ids: readonly string[]): void {
      for (const [position, id] of ids.entries()) sql.run`UPDATE agents SET position = ${position} WHERE id = ${id}`
    },

    /** With its conversations. */
    remove: (id: string): boolean => sql.run`DELETE FROM agents WHERE id = ${id}`.changes > 0,
  }
}
