import type { RosterPlacement } from '#ui/state/api/api-client.ts'

/** The move that takes the dragged agent to the place of the target; null when it stays where it is. */
export function dropMove(ids: readonly string[], agentId: string, targetId: string): RosterPlacement | null {
  const from = ids.indexOf(agentId)
  const to = ids.indexOf(targetId)
  if (from < 0 || to < 0 || from === to) return null
  const order = ids.toSpliced(from, 1).toSpliced(to, 0, agentId)
  return to > 0 ? { after_id: order[to - 1]! } : { before_id: order[1]! }
}
