import { dequal } from 'dequal/lite'
import type { NativeCodexHistory, NativeCodexTurn } from '#shared/local-agents/records.ts'

/** Turns that have not changed stay the same objects, so that nothing about them is drawn anew. */
function keepKnown(held: readonly NativeCodexTurn[], turns: readonly NativeCodexTurn[]): readonly NativeCodexTurn[] {
  const known = new Map(held.map((turn) => [turn.id, turn]))
  return turns.map((turn) => {
    const before = known.get(turn.id)
    return before && dequal(before, turn) ? before : turn
  })
}

/** Takes the newest page. Older ones that were read before stay, as long as both join. */
export function mergeNewestNativePage(held: NativeCodexHistory | null, page: NativeCodexHistory): NativeCodexHistory {
  if (!held) return page
  const turns = keepKnown(held.turns, page.turns)
  const place = held.turns.findIndex(({ id }) => id === turns[0]?.id)
  const merged =
    place > 0 ? { ...page, next: held.next, turns: [...held.turns.slice(0, place), ...turns] } : { ...page, turns }
  const isSame =
    merged.turns.length === held.turns.length &&
    merged.turns.every((turn, at) => turn === held.turns[at]) &&
    merged.next === held.next &&
    merged.active === held.active
  return isSame ? held : merged
}

/** Puts an older page in front, if it still joins what is held. */
export function mergeOlderNativePage(
  held: NativeCodexHistory | null,
  before: NativeCodexHistory['next'],
  page: NativeCodexHistory,
): NativeCodexHistory | null {
  if (!held || held.next !== before) return held
  const known = new Set(held.turns.map(({ id }) => id))
  return { ...held, next: page.next, turns: [...page.turns.filter(({ id }) => !known.has(id)), ...held.turns] }
}
