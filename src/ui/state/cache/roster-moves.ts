import type { RosterPlacement } from '../api/api-client.ts'

/** The move that a keyboard command means; null at the end of the list. */
export function rosterMoveFor(
  ids: readonly string[],
  agentId: string,
  direction: 'down' | 'up' | 'top',
): RosterPlacement | null {
  const index = ids.indexOf(agentId)
  if (index < 0) return null
  if (direction === 'down') {
    const next = ids[index + 1]
    return next === undefined ? null : { after_id: next }
  }
  const anchor = ids[direction === 'up' ? index - 1 : 0]
  return index === 0 || anchor === undefined ? null : { before_id: anchor }
}

export function reorderRoster(ids: readonly string[], agentId: string, move: RosterPlacement): string[] {
  const others = ids.filter((id) => id !== agentId)
  const isAfter = 'after_id' in move
  const anchor = others.indexOf(isAfter ? move.after_id : move.before_id)
  return anchor < 0 ? [...ids] : others.toSpliced(isAfter ? anchor + 1 : anchor, 0, agentId)
}
