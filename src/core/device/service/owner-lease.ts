import { isDigest } from '#machine/digest.ts'
import type { DeviceBinding } from '#machine/device/binding.ts'
import { validateComputerObservation } from '#machine/device/computer-observation.ts'
import { askPatiently, waitForProcessExit } from '#machine/device/control-client.ts'
import {
  type ControlMethod,
  type DeviceServiceStatus,
  type OwnerRole,
  ownerRenewalMs,
} from '#machine/device/control-protocol.ts'
import type { DeviceProfile } from '#machine/device/profile.ts'
import type { DeviceConnectionTarget } from '#machine/device/target.ts'
import { ignoreFailure } from '../../ignore-failure.ts'
import type { ComputerFactory } from '../../mac-computer/owner.ts'

export interface OwnerLeaseOptions {
  readonly profile: DeviceProfile
  readonly token: string
  readonly role: OwnerRole
  /** New for each lease. */
  readonly id: string
  readonly target: DeviceConnectionTarget
  /** Of the background role: the digest of the person's consent. */
  readonly optIn?: string
  readonly binding: DeviceBinding
  readonly signal: AbortSignal
  assertCurrent(): void
  readonly computerFactory?: ComputerFactory | undefined
  lost?(error: unknown): void
}

/** Keeps the device service running. When the last lease ends, the service does too. */
export interface OwnerLease {
  readonly alive: boolean
  /** Gives the service's status after the release; null without one. */
  close(release?: boolean): Promise<DeviceServiceStatus | null>
}

/** Ends the lease, and waits for the end of a service that nobody else needs. */
export async function releaseService(lease: OwnerLease): Promise<void> {
  const status = await lease.close()
  const isNeeded = status?.controllers.foreground || status?.controllers.background
  if (status && !isNeeded) await waitForProcessExit(status.pid)
}

const refused = 'This helper does not support managed background operation'

export async function openOwnerLease(options: OwnerLeaseOptions): Promise<OwnerLease> {
  const { profile, token, role, id, optIn, binding } = options
  const target = structuredClone(options.target)
  const lifetime = new AbortController()
  const signal = AbortSignal.any([options.signal, lifetime.signal])
  const assertCurrent = () => {
    signal.throwIfAborted()
    options.assertCurrent()
  }
  const computer = options.computerFactory?.({ binding, signal, assertCurrent })
  const closeComputer = async () => {
    lifetime.abort(new Error('The device owner has ended'))
    await computer?.close()
  }
  if (role === 'background' && !isDigest(optIn)) {
    await closeComputer()
    throw new Error('A background opt-in record is required')
  }

  async function send(kind: 'owner.attach' | 'owner.renew' | 'owner.release'): Promise<DeviceServiceStatus> {
    const isRelease = kind === 'owner.release'
    const observed = isRelease || !computer ? undefined : structuredClone(computer.observation())
    if (observed) validateComputerObservation(observed)
    const method: ControlMethod = {
      kind,
      role,
      id,
      target,
      ...(role === 'background' && { optIn: optIn! }),
      ...(observed && { computer: observed }),
    }
    const result = await askPatiently(profile, token, method, isRelease ? undefined : signal)
    const controllers = result.ok ? (result.status.controllers as DeviceServiceStatus['controllers'] | undefined) : null
    if (!result.ok || !controllers || (!isRelease && controllers[role] !== true)) throw new Error(refused)
    if (!isRelease) {
      try {
        computer?.observe(result.status.local ?? null)
      } catch {
        // What it makes of the status is its own matter.
      }
    }
    return result.status
  }

  try {
    assertCurrent()
    await send('owner.attach')
    assertCurrent()
  } catch (error) {
    await send('owner.release').catch(() => undefined)
    await closeComputer().catch(() => undefined)
    throw error
  }

  let isAlive = true
  let renewal: Promise<void> | null = null

  async function renew(): Promise<void> {
    try {
      assertCurrent()
      await send('owner.renew')
      assertCurrent()
    } catch (error) {
      if (!isAlive) return
      stop()
      ignoreFailure(closeComputer())
      try {
        options.lost?.(error)
      } catch {
        // Whoever was told decides alone what to do.
      }
    }
  }

  const timer = setInterval(() => {
    renewal ??= renew().finally(() => (renewal = null))
  }, ownerRenewalMs).unref()

  function stop(): void {
    isAlive = false
    clearInterval(timer)
  }

  return {
    get alive() {
      return isAlive
    },
    async close(release = true) {
      const endLease = async () => {
        stop()
        await renewal
        return release ? send('owner.release') : null
      }
      const [closed, ended] = await Promise.allSettled([closeComputer(), endLease()])
      if (closed.status === 'rejected') throw closed.reason
      if (ended.status === 'rejected') throw ended.reason
      return ended.value
    },
  }
}
