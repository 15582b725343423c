import type { LocalComputerObservation, OwnerRole } from '#machine/device/control-protocol.ts'

/** Whoever starts the service still has to reach the cloud before it attaches. */
const firstOwnerMs = 60_000
/** Long enough for an application that crashed to come back. */
const silentOwnerMs = 15_000
/** A timer that is so late has stood still with the whole computer. */
const lateMs = 1_000

export interface Owners {
  /** Takes the place of the role's older owner. */
  attach(role: OwnerRole, id: string, computer?: LocalComputerObservation): void
  /** False when another owner has taken its place. */
  renew(role: OwnerRole, id: string, computer?: LocalComputerObservation): boolean
  /** False when it was no owner any more. */
  release(role: OwnerRole, id: string): boolean
  readonly controllers: { readonly foreground: boolean; readonly background: boolean }
  readonly isEmpty: boolean
  /** The driver that controls the screen, as its owner last saw it. Null where none is offered. */
  readonly computer: LocalComputerObservation | null
}

interface Owner {
  readonly id: string
  readonly silence: NodeJS.Timeout
  readonly computer: LocalComputerObservation | undefined
}

/** Who wants the service to run. `forsaken` is called when nobody has said so for too long. */
export function createOwners(forsaken: () => void): Owners {
  const owners = new Map<OwnerRole, Owner>()
  const first = setTimeout(forsaken, firstOwnerMs)

  function drop(role: OwnerRole): void {
    clearTimeout(owners.get(role)?.silence)
    owners.delete(role)
  }

  function attach(role: OwnerRole, id: string, computer?: LocalComputerObservation): void {
    clearTimeout(first)
    drop(role)
    const due = performance.now() + silentOwnerMs
    const silence = setTimeout(() => {
      // Nobody could have said a word meanwhile.
      if (performance.now() - due > lateMs) return attach(role, id, computer)
      drop(role)
      if (owners.size === 0) forsaken()
    }, silentOwnerMs)
    owners.set(role, { id, silence, computer })
  }

  const isOwner = (role: OwnerRole, id: string) => owners.get(role)?.id === id

  return {
    attach,
    renew(role, id, computer) {
      if (!isOwner(role, id)) return false
      attach(role, id, computer)
      return true
    },
    release(role, id) {
      if (!isOwner(role, id)) return false
      drop(role)
      return true
    },
    get controllers() {
      return { foreground: owners.has('foreground'), background: owners.has('background') }
    },
    get isEmpty() {
      return owners.size === 0
    },
    get computer() {
      // In this order, so that an agent does not change from one driver to another amid its work.
      const seen = (['foreground', 'background'] as const).flatMap((role) => owners.get(role)?.computer ?? [])
      return seen.find(({ state }) => state === 'ready') ?? seen[0] ?? null
    },
  }
}
