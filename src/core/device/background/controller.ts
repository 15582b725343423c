import { readBackgroundDigest } from '#machine/device/background-consent.ts'
import { assertChannelGeneration, channelGeneration, withCustody } from '#machine/device/maintenance.ts'
import type { DeviceProfile } from '#machine/device/profile.ts'
import { normalizeConnectionTarget } from '#machine/device/target.ts'
import { pause } from '#shared/clock.ts'
import type { BackgroundStartup } from '../../login-services/resolve.ts'
import type { ProtectedStorage } from '../../setup/protected-storage.ts'
import { abortable } from '#shared/abortable.ts'
import { type DeviceOwnerRecord, openDeviceOwnerStore, type StoredOwner } from '../records/owner-store.ts'

export interface BackgroundStartupStatus {
  /** This installation can start at login. */
  readonly supported: boolean
  readonly enabled: boolean
  readonly canChange: boolean
  readonly deviceId: string | null
  readonly pending: boolean
  /** Why it cannot be turned on. */
  readonly message?: string
}

export interface BackgroundControllerOptions {
  readonly profile: DeviceProfile
  readonly protection: ProtectedStorage
  /** Throws once the sign-in has changed. */
  owned(): DeviceOwnerRecord | null
  installation(): Promise<BackgroundStartup>
  /** Settles when this computer may stay connected without the window, and rejects with what stands against it. */
  prepareEnable(): Promise<void>
  /** The device service says that somebody keeps it running without the window. */
  running(): Promise<boolean>
  confirm(signal: AbortSignal): Promise<boolean>
  changed(): void
  /** Tells the service that the setting was changed. */
  track(isEnabled: boolean, owner: DeviceOwnerRecord): Promise<void>
}

/** Keeps this computer connected after the window is closed, and from login on, if the person wants that. */
export interface BackgroundStartupController {
  status(signal?: AbortSignal): Promise<BackgroundStartupStatus>
  set(isEnabled: boolean): Promise<BackgroundStartupStatus>
  disableForSignOut(): Promise<void>
  /** Nothing works in the background until it is taken back; the person's wish stays. */
  pauseForUpdate(): Promise<void>
  unpauseAfterUpdate(): void
  /** Starts what the person wants and does not run. */
  reconcile(): Promise<void>
}

/** As long as the service itself may take to start on a busy machine. */
const stateLimitMs = 60_000
const stateAgainMs = 200
const recordLimitMs = 5_000

const ownerChanged = 'The signed-in computer owner changed.'

const identityOf = ({ scope, userId, binding, target }: DeviceOwnerRecord) =>
  JSON.stringify([scope, userId, binding.environment, binding.channel, normalizeConnectionTarget(target)])

const isSameOwner = (first: DeviceOwnerRecord, second: DeviceOwnerRecord | null) =>
  second !== null && identityOf(first) === identityOf(second)

export function createBackgroundStartupController(options: BackgroundControllerOptions): BackgroundStartupController {
  const { profile, owned, installation, running, changed } = options
  const owners = openDeviceOwnerStore(profile, options.protection)
  let operation: Promise<unknown> | null = null
  let isShuttingDown = false
  let isPaused = false
  let lifetime = new AbortController()

  const isBusy = () => operation !== null || isShuttingDown || isPaused

  async function remove(): Promise<void> {
    await owners.clear('background')
    await (await installation()).remove()
  }

  async function waitUntilRunning(isWanted: boolean, signal: AbortSignal): Promise<void> {
    const deadline = performance.now() + stateLimitMs
    for (;;) {
      signal.throwIfAborted()
      if ((await running()) === isWanted) return
      if (performance.now() >= deadline) {
        throw new Error('The background service did not confirm its new state. Try again.')
      }
      await pause(stateAgainMs, signal)
    }
  }

  /** Throws once the owner has signed out or changed, or this computer's devices have been removed. */
  function rememberOwner(owner: DeviceOwnerRecord, signal: AbortSignal): () => void {
    const generation = channelGeneration(profile)
    return () => {
      signal.throwIfAborted()
      assertChannelGeneration(profile, generation)
      if (!isSameOwner(owner, owned())) throw new Error(ownerChanged)
    }
  }

  async function install({ startup }: BackgroundStartup, assertCurrent: () => void, signal: AbortSignal) {
    assertCurrent()
    await withCustody(profile, async () => {
      assertCurrent()
      await startup!.install()
      assertCurrent()
    })
    await waitUntilRunning(true, signal)
    assertCurrent()
  }

  async function read(signal: AbortSignal): Promise<BackgroundStartupStatus> {
    const { startup, unavailable } = await installation()
    const owner = owned()
    const supported = startup !== null
    const base = {
      supported,
      enabled: false,
      canChange: supported && owner !== null,
      deviceId: owner?.binding.deviceId ?? null,
      pending: isBusy(),
    }
    if (!owner) return { ...base, message: supported ? 'Connect this computer first.' : unavailable }
    const limited = AbortSignal.any([signal, AbortSignal.timeout(recordLimitMs)])
    const stored = await owners.load('background', limited)
    if (!isSameOwner(owner, owned())) throw new Error(ownerChanged)
    if (stored && !isSameOwner(owner, stored.record)) {
      throw new Error('The background connection belongs to a different computer owner. Sign out before changing it.')
    }
    const enabled = stored !== null
    return { ...base, enabled, canChange: supported || enabled, ...(!supported && { message: unavailable }) }
  }

  async function turnOff(signal: AbortSignal): Promise<BackgroundStartupStatus> {
    // What is wrong with them must not keep it on.
    const digest = await readBackgroundDigest(profile).catch(() => null)
    let owner: DeviceOwnerRecord | null = null
    try {
      owner = owned()
    } catch {
      // The sign-in has changed.
    }
    await remove()
    await waitUntilRunning(false, signal)
    if (digest !== null && owner) await options.track(false, owner).catch(() => undefined)
    return read(signal)
  }

  async function takeBack(installed: BackgroundStartup, { digest }: StoredOwner): Promise<void> {
    const steps = await Promise.allSettled([owners.clear('background', digest), installed.startup!.remove()])
    if (steps.some(({ status }) => status === 'rejected')) {
      throw new Error(
        'Background startup failed and its startup job could not be removed. Disable it again before signing out.',
      )
    }
  }

  async function turnOn(signal: AbortSignal): Promise<BackgroundStartupStatus> {
    const installed = await installation()
    if (!installed.startup) throw new Error(installed.unavailable)
    const owner = owned()
    if (!owner) throw new Error('Connect this computer first.')
    const assertCurrent = rememberOwner(owner, signal)
    assertCurrent()
    await abortable(signal, options.prepareEnable)
    assertCurrent()
    const before = await read(signal)
    if (before.enabled || !(await options.confirm(signal))) return before
    assertCurrent()
    const stored = await owners.save('background', owner, assertCurrent, signal)
    try {
      await install(installed, assertCurrent, signal)
      const status = await read(signal)
      assertCurrent()
      if (status.enabled) await options.track(true, owner).catch(() => undefined)
      return status
    } catch (error) {
      await takeBack(installed, stored)
      throw error
    }
  }

  async function restore(signal: AbortSignal): Promise<void> {
    const owner = owned()
    if (!owner) return
    const assertCurrent = rememberOwner(owner, signal)
    const stored = await owners.load('background', signal)
    assertCurrent()
    if (!stored) return
    if (!isSameOwner(owner, stored.record)) throw new Error('The background connection belongs to a different owner.')
    if (await running()) return
    const installed = await installation()
    if (!installed.startup) throw new Error(installed.unavailable)
    try {
      await install(installed, assertCurrent, signal)
    } catch (error) {
      await installed.startup.remove()
      throw error
    }
  }

  async function operate<T>(run: (signal: AbortSignal) => Promise<T>): Promise<T> {
    const started = run(lifetime.signal)
    operation = started
    changed()
    try {
      return await started
    } finally {
      operation = null
      changed()
    }
  }

  /** Ends what is under way, and lets nothing begin meanwhile. */
  async function shutDown(step: (signal: AbortSignal) => Promise<void>): Promise<void> {
    if (isShuttingDown) throw new Error('Background shutdown is already in progress')
    isShuttingDown = true
    lifetime.abort(new Error('Background startup was stopped'))
    lifetime = new AbortController()
    try {
      await operation?.catch(() => undefined)
      await step(lifetime.signal)
    } finally {
      isShuttingDown = false
      changed()
    }
  }

  return {
    status: (signal) => read(signal ?? lifetime.signal),
    async set(isEnabled) {
      if (isBusy()) throw new Error('Background settings are already changing')
      return { ...(await operate(isEnabled ? turnOn : turnOff)), pending: false }
    },
    disableForSignOut: () => shutDown(remove),
    async pauseForUpdate() {
      if (!isShuttingDown) isPaused = true
      await shutDown(async (signal) => {
        await (await installation()).remove()
        await waitUntilRunning(false, signal)
      })
    },
    unpauseAfterUpdate() {
      isPaused = false
      changed()
    },
    async reconcile() {
      if (!isBusy()) await operate(restore)
    },
  }
}
