import { randomBytes } from 'node:crypto'
import { readBackgroundDigest } from '#machine/device/background-consent.ts'
import { SilentDeviceService } from '#machine/device/control-client.ts'
import { journalFile } from '#machine/device/journal.ts'
import { hasSavedTarget } from '#machine/device/target-store.ts'
import { endLockHolder } from '#machine/lock-holder.ts'
import { pause } from '#shared/clock.ts'
import type { LocalDeviceAccess } from '../access/local-access.ts'
import type { DeviceOwnerRecord } from '../records/owner-store.ts'
import { openOwnerLease, type OwnerLease, releaseService } from '../service/owner-lease.ts'
import { ensureService } from './install-service.ts'
import { type ConnectionOptions, type Currency, current, type RunningService } from './types.ts'

/** Keeps the device service running for this window. Whenever that has ended, the service can be taken again. */
export interface WindowLease {
  readonly isHeld: boolean
  /** Somebody ended all device work outside of the window. That holds until this computer is connected again. */
  readonly isStopped: boolean
  readonly isBeingTaken: boolean
  /** Starts the service if need be. False when it was held already, unless it is to be taken anew by `force`. */
  take(force: boolean): Promise<boolean>
  /** Settles once nothing of it runs any more. */
  stopTaking(): Promise<void>
  /** The service ends unless somebody else needs it. */
  release(): Promise<void>
  /** For whoever goes on with the service, or ends it. */
  drop(): Promise<void>
}

/** Says why nothing is taken while `isStopped`. */
export class DeviceWorkStopped extends Error {
  override readonly name = 'DeviceWorkStopped'
}

const takeAgainMs = 1_000
const takeLimitMs = 30_000

/** `access` is that of the same device, and the lease ends with it. */
export async function openWindowLease(
  options: ConnectionOptions,
  { target, binding }: DeviceOwnerRecord,
  service: RunningService,
  access: LocalDeviceAccess,
): Promise<WindowLease> {
  const { profile, computerFactory } = options

  const open = ({ signal, assertCurrent }: Currency) =>
    openOwnerLease({
      profile,
      token: service.token,
      role: 'foreground',
      id: randomBytes(32).toString('hex'),
      target,
      binding,
      signal,
      assertCurrent,
      computerFactory,
      lost() {
        // Nobody misses what this window itself has let go of.
        if (!signal.aborted) options.lost()
      },
    })

  let lease: OwnerLease | null = await open(access)
  let isStopped = false
  let taking: { readonly abort: AbortController; readonly result: Promise<true> } | null = null

  async function takeAgain(currency: Currency, isPatient: boolean): Promise<true> {
    isStopped = !(await current(currency, hasSavedTarget(profile)))
    if (isStopped) throw new DeviceWorkStopped('Device work was stopped on this computer. Connect it to go on.')
    const deadline = performance.now() + (isPatient ? takeLimitMs : 0)
    // It still counts as the owner, which `release` ends if the window closes meanwhile.
    await lease?.close(false).catch(() => undefined)
    for (;;) {
      try {
        await ensureService(options, service, currency)
        lease = await current(currency, open(currency))
        return true
      } catch (error) {
        currency.assertCurrent()
        if (performance.now() >= deadline) {
          lease = null
          throw error
        }
        await pause(takeAgainMs, currency.signal)
      }
    }
  }

  async function stopTaking(): Promise<void> {
    taking?.abort.abort(new Error('The window was closed'))
    await taking?.result.catch(() => undefined)
  }

  return {
    get isHeld() {
      return lease?.alive === true
    },
    get isStopped() {
      return isStopped
    },
    get isBeingTaken() {
      return taking !== null
    },
    async take(force) {
      if (taking) return taking.result
      if (lease?.alive && !force) return false
      // What was lost may need a while to come back.
      const isPatient = force || lease !== null
      const abort = new AbortController()
      const currency: Currency = {
        signal: AbortSignal.any([access.signal, abort.signal]),
        assertCurrent() {
          access.assertCurrent()
          abort.signal.throwIfAborted()
        },
      }
      const result = takeAgain(currency, isPatient).finally(() => (taking = null))
      taking = { abort, result }
      return result
    },
    stopTaking,
    async release() {
      await stopTaking()
      const old = lease
      lease = null
      if (!old) return
      try {
        await releaseService(old)
      } catch (error) {
        const goesOn = !(error instanceof SilentDeviceService) || (await readBackgroundDigest(profile)) !== null
        if (goesOn) throw error
        // It hangs, and the commands of agents would outlive the window.
        await endLockHolder(journalFile(profile))
      }
    },
    async drop() {
      await stopTaking()
      await lease?.close(false)
    },
  }
}
