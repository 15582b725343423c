import {
  isServiceAbsent,
  pauseDeviceService,
  sendControlRequest,
  SilentDeviceService,
  stopDeviceService,
  waitForProcessExit,
} from '#machine/device/control-client.ts'
import type { DeviceServiceStatus } from '#machine/device/control-protocol.ts'
import { readBackgroundDigest } from '#machine/device/background-consent.ts'
import { journalFile } from '#machine/device/journal.ts'
import { endLockHolder } from '#machine/lock-holder.ts'
import { hasSavedTarget } from '#machine/device/target-store.ts'
import type { DeviceControlState } from '#shared/device-status.ts'
import { activeRemoval, assertChannelGeneration, channelGeneration } from '#machine/device/maintenance.ts'
import { pause } from '#shared/clock.ts'
import { createSerialQueue } from '#shared/serial-queue.ts'
import { isSameSession } from '../../session/credentials.ts'
import type { LocalDeviceAccess } from '../access/local-access.ts'
import { openControlSecretStore } from '../records/control-secret.ts'
import { type DeviceOwnerRecord, openDeviceOwnerStore } from '../records/owner-store.ts'
import { createDeviceApi } from '../registry/device-api.ts'
import { createControlDeliveryPreferenceStore } from '../registry/delivery-preference.ts'
import { bindingOf, type DeviceRecord } from '../registry/device-record.ts'
import { createDeliveryPolicyHooks, type DeliveryPolicyHooks, type OwnerContext } from '../registry/policy-hooks.ts'
import { DeviceRevokedError } from '../registry/pair-device.ts'
import type { OwnerLease } from '../service/owner-lease.ts'
import { assertSupportedComputer, type ConnectRequest, connectService, type PairedService } from './connect.ts'
import { ensureService } from './install-service.ts'
import { openForegroundLease, openLocalAccess, type OrganizationCredentials, organizationSession } from './owner.ts'
import { confirmRegistration, loadSavedConnection } from './restore.ts'
import { type ConnectionOptions, type Currency, current, type HeldService, type OwnedDevice } from './types.ts'

export interface ManagerOptions extends ConnectionOptions {
  /** The lease ended by itself: the service has gone, or refuses. */
  lost(): void
  /** Runs before the sign-out ends anything. */
  beforeReset?(): Promise<void>
}

/** This computer's link to the signed-in organization. All else that concerns the device service goes through it. */
export interface DeviceConnectionManager {
  readonly busy: boolean
  /** Owned, but nobody keeps the service running for this window. */
  readonly disconnected: boolean
  /** Throws once the sign-in has changed. */
  owned(): DeviceOwnerRecord | null
  localAccess(deviceId: unknown): LocalDeviceAccess | null
  connect(request?: Partial<ConnectRequest>): Promise<DeviceRecord | null>
  /** The device id; null when nothing was connected. */
  restore(): Promise<string | null>
  /** Takes the service again for the device that is still owned. */
  resume(force?: boolean): Promise<string | null>
  /** For a sign-out. Rejects when the service might still run for the old account. */
  reset(waitFor?: Promise<unknown>): Promise<void>
  pauseForUpdate(): Promise<void>
  /** The window is closing. */
  suspend(): Promise<void>
  cancelWindowOperations(): void
  /** The person removed this computer elsewhere. */
  isRevoked(): Promise<boolean>
  helperDisconnected(): Promise<boolean>
  helperControl(): Promise<DeviceControlState | null>
  backgroundRunning(): Promise<boolean>
  readonly deliveryPolicy: DeliveryPolicyHooks
}

/** Somebody ended all device work outside of the window, which holds until this computer is connected again. */
export class DeviceWorkStopped extends Error {
  override readonly name = 'DeviceWorkStopped'
}

const resumeAgainMs = 1_000
const resumeLimitMs = 30_000
const secretLimitMs = 5_000

const signInChanged = 'Your sign-in changed. Open Devices and try again.'

export function createDeviceConnectionManager(options: ManagerOptions): DeviceConnectionManager {
  const { profile, protection, credentials, lost } = options
  const owners = openDeviceOwnerStore(profile, protection)
  const preference = createControlDeliveryPreferenceStore(profile)
  /** Sign-outs and failed connects end the service one after another. */
  const stops = createSerialQueue()

  /** Whoever finds it moved was overtaken by a sign-out or an update. */
  let generation = 0
  let device: Omit<OwnedDevice, 'lease' | 'service'> | null = null
  let service: HeldService | null = null
  let lease: OwnerLease | null = null
  let isStopped = false
  /** What is owned lives as long as this. */
  let lifetime = new AbortController()
  let windowWork = new AbortController()
  let connecting: { readonly abort: AbortController; readonly finished: Promise<void>; isPaused: boolean } | null = null
  let restoring: Promise<string | null> | null = null
  let resuming: Promise<string | null> | null = null

  const renew = (old: AbortController, reason: string) => {
    old.abort(new Error(reason))
    return new AbortController()
  }

  function install(next: OwnedDevice): void {
    device = { record: next.record, local: next.local }
    service = next.service
    lease = next.lease
    isStopped = false
  }

  /** Lets go of everything at once; what is given still has to be ended. */
  function forget(reason: string): { readonly held: HeldService | null; readonly oldLease: OwnerLease | null } {
    generation += 1
    windowWork = renew(windowWork, reason)
    lifetime = renew(lifetime, reason)
    restoring = null
    resuming = null
    const before = { held: service, oldLease: lease }
    device = null
    service = null
    lease = null
    return before
  }

  const storedToken = () =>
    openControlSecretStore(profile, protection, AbortSignal.timeout(secretLimitMs)).loadExisting()

  async function endService(end: typeof stopDeviceService, held: HeldService | null): Promise<void> {
    const token = held?.token ?? (await storedToken())
    if (token !== null) await end(profile, token)
  }

  async function own(
    { device: registered, api, service: held }: PairedService,
    session: OrganizationCredentials,
    next: AbortController,
    currency: Currency,
    opened: (lease: OwnerLease) => void,
  ): Promise<void> {
    const binding = bindingOf(registered, session.organizationId)
    const local = openLocalAccess(options, session, api, binding, held, next.signal)
    const newLease = await openForegroundLease(options, binding, held, next.signal, local.assertCurrent, lost)
    opened(newLease)
    const { scope } = profile
    const { record } = await owners.save(
      'owner',
      { version: 1, scope, userId: session.userId, target: held.target, binding },
      currency.assertCurrent,
      currency.signal,
    )
    const [oldLease, oldLifetime] = [lease, lifetime]
    lifetime = next
    install({ record, local, service: held, lease: newLease })
    await oldLease?.close(false).catch(() => undefined)
    oldLifetime.abort(new Error('This computer was connected again'))
  }

  async function runConnect(
    request: ConnectRequest,
    session: OrganizationCredentials,
    abort: AbortController,
    wasPaused: () => boolean,
  ): Promise<DeviceRecord | null> {
    const [ownGeneration, noted] = [generation, channelGeneration(profile)]
    const currency: Currency = {
      signal: abort.signal,
      assertCurrent() {
        if (request.isAutomatic) assertChannelGeneration(profile, noted)
        if (generation !== ownGeneration || !isSameSession(credentials(), session)) throw new Error(signInChanged)
      },
    }
    const next = new AbortController()
    let startedToken: string | null = null
    let newLease: OwnerLease | null = null
    try {
      await current(currency, stops.idle())
      const paired = await connectService(options, session, preference, request, currency, (token) => {
        startedToken = token
      })
      if (!paired) return null
      await own(paired, session, next, currency, (opened) => (newLease = opened))
      return paired.device
    } catch (error) {
      next.abort(error)
      await (newLease as OwnerLease | null)?.close(false).catch(() => undefined)
      const token = startedToken as string | null
      // What was connected before stays so.
      if (token !== null && !device) {
        const end = wasPaused() ? pauseDeviceService : stopDeviceService
        await stops.run(() => end(profile, token)).catch(() => undefined)
      }
      throw error
    }
  }

  async function connect({ isAutomatic = false, allowReconnect = false }: Partial<ConnectRequest> = {}) {
    if (isAutomatic && allowReconnect) throw new Error('Automatic startup cannot reconnect a revoked computer')
    assertSupportedComputer()
    if (connecting || restoring) {
      throw new Error('Computer connection is already in progress. Wait for it to finish, then try again.')
    }
    if (!options.runtime) {
      if (isAutomatic) return null
      throw new Error('This build does not include the local device runtime')
    }
    const session = organizationSession(credentials())
    if (!session) throw new Error('Sign in to an organization first')
    if (isAutomatic && activeRemoval(profile)) return null

    const { promise: finished, resolve: finish } = Promise.withResolvers<void>()
    const own = { abort: new AbortController(), finished, isPaused: false }
    connecting = own
    try {
      return await runConnect({ isAutomatic, allowReconnect }, session, own.abort, () => own.isPaused)
    } finally {
      own.abort.abort(new Error('This connect has ended'))
      if (connecting === own) connecting = null
      finish()
    }
  }

  async function runRestore(): Promise<string | null> {
    const session = credentials()
    const [ownGeneration, own] = [generation, lifetime]
    const currency: Currency = {
      signal: own.signal,
      assertCurrent() {
        if (generation !== ownGeneration || !isSameSession(credentials(), session)) {
          throw new Error('Your sign-in changed while reconnecting this computer')
        }
      },
    }
    await current(currency, stops.idle())
    const restored = await loadSavedConnection(options, owners, preference, currency, lost)
    own.signal.throwIfAborted()
    if (!restored) return null
    install(restored)
    return restored.local.deviceId
  }

  async function runResume(held: HeldService, owned: NonNullable<typeof device>, hasPatience: boolean) {
    const { local, record } = owned
    const binding = structuredClone(record.binding)
    const window = windowWork
    const signal = AbortSignal.any([window.signal, local.signal])
    const assertCurrent = () => {
      window.signal.throwIfAborted()
      local.assertCurrent()
      if (service !== held) throw new Error('Computer connection changed')
    }
    const currency = { signal, assertCurrent }
    if (!(await hasSavedTarget(profile))) {
      isStopped = true
      throw new DeviceWorkStopped('Device work was stopped on this computer. Connect it to go on.')
    }
    const deadline = performance.now() + (hasPatience ? resumeLimitMs : 0)
    const old = lease
    lease = null
    await old?.close(false).catch(() => undefined)
    assertCurrent()
    for (;;) {
      try {
        await ensureService(options, held, currency)
        const next = await openForegroundLease(options, binding, held, signal, assertCurrent, lost)
        try {
          assertCurrent()
        } catch (error) {
          await next.close()
          throw error
        }
        lease = next
        return local.deviceId
      } catch (error) {
        assertCurrent()
        if (performance.now() >= deadline) throw error
        await pause(resumeAgainMs, window.signal)
      }
    }
  }

  function ownerContext(): OwnerContext | null {
    const [owned, ownGeneration, session] = [device, generation, credentials()]
    if (!owned || !session) return null
    const assertCurrent = () => {
      const { userId, binding } = owned.record
      const isSame =
        generation === ownGeneration &&
        device === owned &&
        isSameSession(credentials(), session) &&
        session.userId === userId &&
        session.organizationId === binding.organizationId
      if (!isSame) throw new Error('The signed-in computer owner changed')
      owned.local.assertCurrent()
    }
    assertCurrent()
    return { binding: owned.record.binding, session, assertCurrent }
  }

  async function readStatus(): Promise<DeviceServiceStatus | null> {
    if (!service || !device || !lease?.alive) return null
    const result = await sendControlRequest(profile, service.token, 'status')
    return result.ok ? result.status : null
  }

  /** Forgets the running one once it has settled, if no other has taken its place. */
  function share(run: Promise<string | null>, read: () => typeof restoring, write: (next: null) => void) {
    const end = () => {
      if (read() === run) write(null)
    }
    run.then(end, end)
    return run
  }

  return {
    get busy() {
      return connecting !== null || restoring !== null || resuming !== null
    },
    get disconnected() {
      return service !== null && device !== null && !lease?.alive && !isStopped
    },
    owned() {
      device?.local.assertCurrent()
      return device && structuredClone(device.record)
    },
    localAccess(deviceId) {
      if (device?.local.deviceId !== deviceId) return null
      device!.local.assertCurrent()
      return device!.local
    },
    connect,
    restore() {
      if (restoring) return restoring
      if (connecting) return Promise.reject(new Error('Computer pairing is already in progress'))
      if (device) return Promise.resolve(device.local.deviceId)
      restoring = runRestore()
      return share(
        restoring,
        () => restoring,
        () => (restoring = null),
      )
    },
    resume(force = false) {
      if (resuming) return resuming
      if (!service || !device || (!force && lease?.alive)) return Promise.resolve(null)
      resuming = runResume(service, device, force || (lease !== null && !lease.alive))
      return share(
        resuming,
        () => resuming,
        () => (resuming = null),
      )
    },
    reset(waitFor = Promise.resolve()) {
      const running = connecting
      running?.abort.abort(new Error(signInChanged))
      const { held, oldLease } = forget(signInChanged)
      return stops.run(async () => {
        const steps = [
          async () => options.beforeReset?.(),
          () => owners.clear('background'),
          () => waitFor,
          async () => oldLease?.close(false),
          () => endService(stopDeviceService, held),
        ]
        let hasFailed = false
        for (const step of steps) {
          try {
            await step()
          } catch (error) {
            hasFailed = true
            console.error(error)
          }
        }
        if (hasFailed) {
          throw new Error('The computer service could not finish stopping. Retry sign-out before switching accounts.')
        }
        await owners.clear('owner')
      })
    },
    async pauseForUpdate() {
      const running = connecting
      if (running) {
        running.isPaused = true
        running.abort.abort(new Error('Quillmar is being updated'))
      }
      const { held, oldLease } = forget('Quillmar is being updated')
      await running?.finished
      await oldLease?.close(false).catch(() => undefined)
      await endService(pauseDeviceService, held)
    },
    async suspend() {
      connecting?.abort.abort(new Error('The window was closed'))
      windowWork = renew(windowWork, 'The window was closed')
      resuming = null
      const old = lease
      lease = null
      const status = await old?.close().catch(async (error: unknown) => {
        const goesOn = !(error instanceof SilentDeviceService) || (await readBackgroundDigest(profile)) !== null
        if (goesOn) throw error
        // It hangs, and the commands of agents would outlive the window.
        await endLockHolder(journalFile(profile))
      })
      const isOwned = status?.controllers.foreground || status?.controllers.background
      if (status && !isOwned) await waitForProcessExit(status.pid)
    },
    cancelWindowOperations() {
      connecting?.abort.abort(new Error('The window was closed'))
      windowWork = renew(windowWork, 'The window was closed')
      resuming = null
      if (!restoring) return
      generation += 1
      lifetime = renew(lifetime, 'The window was closed')
      restoring = null
    },
    async isRevoked() {
      const [binding, session] = [device?.record.binding, organizationSession(credentials())]
      if (!binding || !session) return false
      try {
        await confirmRegistration(createDeviceApi(options.client, session), binding, windowWork.signal)
      } catch (error) {
        return error instanceof DeviceRevokedError
      }
      return false
    },
    async helperDisconnected() {
      const status = await readStatus()
      const { control } = status ?? {}
      return status?.connection === 'disconnected' || (control?.retryable === true && control.state !== 'claiming')
    },
    helperControl: async () => (await readStatus())?.control ?? null,
    async backgroundRunning() {
      if (!service) return false
      try {
        const result = await sendControlRequest(profile, service.token, 'status')
        if (!result.ok) throw new Error('Could not read this computer connection')
        return result.status.controllers.background
      } catch (error) {
        if (isServiceAbsent(error)) return false
        throw error
      }
    },
    deliveryPolicy: createDeliveryPolicyHooks(preference, ownerContext),
  }
}
