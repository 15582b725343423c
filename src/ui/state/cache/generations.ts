/** One count for each agent. Work that began under an older count must not write any more. */
export interface Generations {
  of(agentId: string): number
  raise(agentId: string): void
}

export function createGenerations(): Generations {
  const counts = new Map<string, number>()
  const of = (agentId: string) => counts.get(agentId) ?? 0
  return { of, raise: (agentId) => void counts.set(agentId, of(agentId) + 1) }
}
