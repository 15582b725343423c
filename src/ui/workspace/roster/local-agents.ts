/** An agent that runs on this computer. */
export interface LocalAgent {
  readonly id: string
  readonly name: string
  readonly rosterPosition?: number | undefined
}

const compareTexts = (a: string, b: string) => (a < b ? -1 : a > b ? 1 : 0)

/** As the person arranged them, the others behind them by name. */
export function compareLocalAgents(a: LocalAgent, b: LocalAgent): number {
  const [placeA, placeB] = [a.rosterPosition ?? Infinity, b.rosterPosition ?? Infinity]
  if (placeA !== placeB) return placeA - placeB
  return compareTexts(a.name.toLowerCase(), b.name.toLowerCase()) || compareTexts(a.id, b.id)
}
