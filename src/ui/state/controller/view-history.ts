export type VisitKind = 'cloud' | 'local'

export interface Visit {
  readonly kind: VisitKind
  readonly agentId: string
  readonly conversationId: string
  /** The person can no longer go there, so moving skips it. */
  readonly unavailable: boolean
}

export type HistoryStep = -1 | 1

/** The agents and conversations that were visited, and where the person is among them. */
export interface ViewHistory {
  canMove(step: HistoryStep): boolean
  move(step: HistoryStep): Visit | null
  remember(agentId: string, conversationId: string, kind?: VisitKind): void
  forget(agentId: string, kind?: VisitKind): void
  reset(): void
}

export function createViewHistory(): ViewHistory {
  let visits: Visit[] = []
  let position = -1

  function target(step: HistoryStep): number {
    let index = position + step
    while (visits[index]?.unavailable) index += step
    return index in visits ? index : -1
  }

  return {
    canMove: (step) => target(step) >= 0,
    move(step) {
      const index = target(step)
      if (index < 0) return null
      position = index
      return visits[index]!
    },
    remember(agentId, conversationId, kind = 'cloud') {
      if (visits[position]?.unavailable) {
        visits = visits.slice(0, position).filter(({ unavailable }) => !unavailable)
        position = visits.length - 1
      }
      const here = visits[position]
      if (here?.kind === kind && here.agentId === agentId && here.conversationId === conversationId) return
      visits = [...visits.slice(0, position + 1), { kind, agentId, conversationId, unavailable: false }]
      position++
    },
    forget(agentId, kind = 'cloud') {
      visits = visits.map((visit) =>
        visit.kind === kind && visit.agentId === agentId ? { ...visit, unavailable: true } : visit,
      )
    },
    reset() {
      visits = []
      position = -1
    },
  }
}
