import { ignoreFailure } from '../../ignore-failure.ts'
import type { OwnedDevice } from './owned-device.ts'

type Outcome = Promise<OwnedDevice | null>

/**
 * What this computer is right now, and the attempt to make another device of it. Each is replaced as a whole and has a
 * lifetime of its own. An attempt whose lifetime was aborted changes nothing any more.
 */
export interface Ownership {
  readonly device: OwnedDevice | null
  readonly isAttempting: boolean
  /** Only while no other attempt runs. The device takes over the lifetime, and the place of the present one. */
  attempt(bring: (lifetime: AbortController) => Outcome): Outcome
  /** Settles once nothing of the attempt runs any more. */
  endAttempt(reason: Error): Promise<void>
  /** From now on this computer is no device. The lease and the service of the old one still have to be ended. */
  letGo(reason: Error): OwnedDevice | null
}

/** An attempt waits until it `mayBegin`. */
export function createOwnership(mayBegin: () => Promise<void>): Ownership {
  let device: OwnedDevice | null = null
  let running: { readonly lifetime: AbortController; readonly outcome: Outcome } | null = null

  function replace(next: OwnedDevice | null, reason: Error): OwnedDevice | null {
    const old = device
    device = next
    old?.lifetime.abort(reason)
    return old
  }

  async function run(lifetime: AbortController, bring: (lifetime: AbortController) => Outcome): Outcome {
    try {
      await mayBegin()
      lifetime.signal.throwIfAborted()
      const next = await bring(lifetime)
      lifetime.signal.throwIfAborted()
      if (next) ignoreFailure(replace(next, new Error('This computer was connected again'))?.lease.drop())
      return next
    } finally {
      running = null
    }
  }

  return {
    get device() {
      return device
    },
    get isAttempting() {
      return running !== null
    },
    attempt(bring) {
      const lifetime = new AbortController()
      running = { lifetime, outcome: run(lifetime, bring) }
      return running.outcome
    },
    async endAttempt(reason) {
      running?.lifetime.abort(reason)
      await running?.outcome.catch(() => null)
    },
    letGo: (reason) => replace(null, reason),
  }
}
