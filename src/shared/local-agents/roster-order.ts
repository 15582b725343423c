import type { LocalAgentRecord } from './records.ts'

type Placed = Pick<LocalAgentRecord, 'id' | 'name' | 'rosterPosition'>

const compareTexts = (a: string, b: string) => (a < b ? -1 : a > b ? 1 : 0)

/** As the person arranged them, the others behind them by name. Host and page must agree, or a move would change more. */
export function compareLocalAgents(a: Placed, b: Placed): number {
  const [placeA, placeB] = [a.rosterPosition ?? Infinity, b.rosterPosition ?? Infinity]
  if (placeA !== placeB) return placeA - placeB
  return compareTexts(a.name.toLowerCase(), b.name.toLowerCase()) || compareTexts(a.id, b.id)
}
