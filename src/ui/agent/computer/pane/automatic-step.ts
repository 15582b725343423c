import { type ComputerSnapshot, isControllable } from '../controller/snapshot.ts'

/** What the view may do by itself. It starts a stopped computer once, and takes control once. */
export interface Initiative {
  readonly mayStart: boolean
  readonly mayConnect: boolean
}

export const fullInitiative: Initiative = { mayStart: true, mayConnect: true }

export function automaticStep(snapshot: ComputerSnapshot, { mayStart, mayConnect }: Initiative) {
  const { computer, loading, starting, paused } = snapshot
  if (!mayConnect || isDenied(snapshot) || !computer || loading || starting || paused) return null
  if (mayStart && computer.state === 'not_started' && computer.can_start) return 'start'
  return isControllable(computer) ? 'connect' : null
}

export const isDenied = ({ computerControlDenied, computer }: ComputerSnapshot): boolean =>
  computerControlDenied || computer?.can_control === false
