import { createCollection } from '@tanstack/db'
import type { CacheContext } from './context.ts'
import { followRows } from './follow-rows.ts'
import { changesBetween, writeRows } from './sync-run.ts'
import type { ActivityRow, AgentRow, RosterRow } from './rows.ts'
import type { RowCollection } from './types.ts'

interface PlacedRow extends RosterRow {
  readonly position: number
}

/**
 * The agents in the person's order, each with what is known of its activity. Joined by hand: the first screen waits for
 * these rows, and a general query takes several times as long.
 */
export function createRosterRows(
  { onDispose }: CacheContext,
  agents: RowCollection<AgentRow>,
  activity: RowCollection<ActivityRow>,
): RowCollection<RosterRow> {
  const collection = createCollection<PlacedRow, string>({
    id: 'roster',
    getKey: (row) => row.id,
    gcTime: 0,
    compare: (a, b) => a.position - b.position,
    sync: {
      rowUpdateMode: 'full',
      sync(run) {
        let shown: ReadonlyMap<string, PlacedRow> = new Map()
        const join = ({ id, value: agent, position }: AgentRow): PlacedRow => {
          const known = activity.get(id)
          const before = shown.get(id)
          const isSame = before?.agent === agent && before.activity === known && before.position === position
          return isSame ? before : { id, agent, activity: known, position }
        }
        const publish = () => {
          const next = new Map(agents.toArray.map((row) => [row.id, join(row)]))
          writeRows(run, changesBetween(shown, next))
          shown = next
          if (agents.isReady()) run.markReady()
        }
        publish()
        const stops = [followRows(agents, publish), followRows(activity, publish)]
        return () => stops.forEach((stop) => stop())
      },
    },
  })
  onDispose(() => collection.cleanup())
  return collection
}
