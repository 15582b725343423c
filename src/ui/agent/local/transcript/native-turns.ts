import type { NativeCodexTurn } from '#shared/local-agents/records.ts'
import { isActiveTurn, type LocalTurnRow } from './turn-rows.ts'

/** Codex gets the paths of files as further lines. */
function isMessageOf({ text }: LocalTurnRow, turn: NativeCodexTurn): boolean {
  const said = turn.items.find(({ kind }) => kind === 'user')?.text ?? ''
  return said === text || said.startsWith(`${text && `${text}\n\n`}Attached file: `)
}

/**
 * The place of each turn in the runtime's own history. A turn learns its name there only once it runs, and never when
 * the host ends in between; until then the words tell.
 */
export function findNativeTurns(
  rows: readonly LocalTurnRow[],
  turns: readonly NativeCodexTurn[],
): ReadonlyMap<LocalTurnRow, number> {
  const byId = new Map(turns.map(({ id }, place) => [id, place]))
  const named = new Set(rows.map(({ nativeTurnId }) => nativeTurnId))
  const places = new Map<LocalTurnRow, number>()
  let next = 0
  for (const row of rows) {
    const isActive = isActiveTurn(row)
    const fits = (turn: NativeCodexTurn, place: number) =>
      place >= next &&
      !named.has(turn.id) &&
      (isActive || row.status === 'unknown' || row.status === turn.status) &&
      isMessageOf(row, turn)
    const place =
      row.nativeTurnId !== undefined
        ? byId.get(row.nativeTurnId)
        : // Others may have said the same before.
          isActive
          ? turns.findLastIndex(fits)
          : turns.findIndex(fits)
    if (place === undefined || place < 0) continue
    places.set(row, place)
    next = Math.max(next, place + 1)
  }
  return places
}
