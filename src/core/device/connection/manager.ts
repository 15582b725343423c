import { pauseDeviceService, settleAbsent, stopDeviceService } from '#machine/device/control-client.ts'
import { createSerialQueue } from '#shared/serial-queue.ts'
import { singleFlight } from '#shared/single-flight.ts'
import type { LocalDeviceAccess } from '../access/local-access.ts'
import { openControlSecretStore } from '../records/control-secret.ts'
import { type DeviceOwnerRecord, openDeviceOwnerStore } from '../records/owner-store.ts'
import { createControlDeliveryPreferenceStore } from '../registry/delivery-preference.ts'
import type { DeviceRecord } from '../registry/device-record.ts'
import { createDeliveryPolicyHooks, type DeliveryPolicyHooks, type OwnerContext } from '../registry/policy-hooks.ts'
import { assertSupportedComputer, connectDevice, type ConnectRequest } from './connect.ts'
import { type ConnectionHealth, createConnectionHealth } from './health.ts'
import type { OwnedDevice } from './owned-device.ts'
import { createOwnership } from './ownership.ts'
import { restoreDevice } from './restore.ts'
import { type ConnectionOptions, organizationSession, type RunningService } from './types.ts'

export interface ManagerOptions extends ConnectionOptions {
  /** Runs before the sign-out ends anything. */
  beforeReset?(): Promise<void>
}

/** This computer's link to the signed-in organization. All else that concerns the device service goes through it. */
export interface DeviceConnectionManager extends ConnectionHealth {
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
  /** The window is closing, so nothing more is connected for it. Settles once nothing of that runs any more. */
  cancelWindowOperations(): Promise<void>
  /** The window has closed, and with it goes the service, unless somebody else needs it. */
  suspend(): Promise<void>
  readonly deliveryPolicy: DeliveryPolicyHooks
}

const secretLimitMs = 5_000

const updating = new Error('Quillmar is being updated')

/**
 * `ownership` holds what this computer is now, and the connect or restore that may change it. What may happen to them:
 *
 * |                   | connect, restore | the device             | the device service           |
 * | ----------------- | ---------------- | ---------------------- | ---------------------------- |
 * | sign-out          | ends             | is none any more       | stops                        |
 * | update            | ends             | comes with `restore`   | pauses                       |
 * | window closes     | ends             | stays, without a lease | ends if nobody else needs it |
 * | connect fails     |                  | stays as it was        | stops if there is no device  |
 * | service is killed |                  | stays, without a lease | starts again with `resume`   |
 */
export function createDeviceConnectionManager(options: ManagerOptions): DeviceConnectionManager {
  const { profile, protection, credentials } = options
  const owners = openDeviceOwnerStore(profile, protection)
  /** One after another, when they are tried again. Nothing is connected before they have settled. */
  const signOuts = createSerialQueue()
  const ownership = createOwnership(signOuts.idle)
  const context = { ...options, owners, preference: createControlDeliveryPreferenceStore(profile), stopUnused }

  /** After a failed connect. What was connected before stays so, and an update pauses the service itself. */
  async function stopUnused(service: RunningService, { reason }: AbortSignal): Promise<void> {
    if (ownership.device || reason === updating) return
    await stopDeviceService(profile, service.token).catch(() => undefined)
  }

  /** Without a device, an earlier run of the application may have left one behind. */
  async function endService(method: 'pause' | 'stop', old: OwnedDevice | null): Promise<void> {
    if (!old && (await settleAbsent(profile, method))) return
    const secrets = openControlSecretStore(profile, protection, AbortSignal.timeout(secretLimitMs))
    const token = old ? old.service.token : await secrets.loadExisting()
    const end = method === 'stop' ? stopDeviceService : pauseDeviceService
    if (token !== null) await end(profile, token)
  }

  async function connect({ isAutomatic = false, allowReconnect = false }: Partial<ConnectRequest> = {}) {
    if (isAutomatic && allowReconnect) throw new Error('Automatic startup cannot reconnect a revoked computer')
    assertSupportedComputer()
    if (ownership.isAttempting) {
      throw new Error('Computer connection is already in progress. Wait for it to finish, then try again.')
    }
    if (!options.runtime) {
      if (isAutomatic) return null
      throw new Error('This build does not include the local device runtime')
    }
    const session = organizationSession(credentials())
    if (!session) throw new Error('Sign in to an organization first')
    const device = await ownership.attempt((lifetime) =>
      connectDevice(context, { isAutomatic, allowReconnect }, session, lifetime),
    )
    return device && device.registration
  }

  const restore = singleFlight(async () => {
    if (ownership.isAttempting) throw new Error('Computer pairing is already in progress')
    if (ownership.device) return ownership.device.access.deviceId
    const session = organizationSession(credentials())
    const device = session && (await ownership.attempt((lifetime) => restoreDevice(context, session, lifetime)))
    return device && device.access.deviceId
  })

  async function cancelWindowOperations(): Promise<void> {
    await Promise.all([ownership.endAttempt(new Error('The window was closed')), ownership.device?.lease.stopTaking()])
  }

  function ownerContext(): OwnerContext | null {
    const [device, session] = [ownership.device, credentials()]
    if (!device || !session) return null
    const assertCurrent = () => {
      if (device !== ownership.device || session.signal.aborted) {
        throw new Error('The signed-in computer owner changed')
      }
      device.access.assertCurrent()
    }
    assertCurrent()
    return { binding: device.record.binding, assertCurrent }
  }

  return {
    ...createConnectionHealth(options, () => ownership.device),
    get busy() {
      return ownership.isAttempting || ownership.device?.lease.isBeingTaken === true
    },
    get disconnected() {
      const lease = ownership.device?.lease
      return lease !== undefined && !lease.isHeld && !lease.isStopped
    },
    owned() {
      const { device } = ownership
      device?.access.assertCurrent()
      return device && structuredClone(device.record)
    },
    localAccess(deviceId) {
      const access = ownership.device?.access
      if (!access || access.deviceId !== deviceId) return null
      access.assertCurrent()
      return access
    },
    connect,
    restore,
    async resume(force = false) {
      const { device } = ownership
      return device && (await device.lease.take(force)) ? device.access.deviceId : null
    },
    reset(waitFor = Promise.resolve()) {
      const reason = new Error('Your sign-in changed. Open Devices and try again.')
      const attemptEnded = ownership.endAttempt(reason)
      const old = ownership.letGo(reason)
      return signOuts.run(async () => {
        const steps = [
          async () => options.beforeReset?.(),
          () => owners.clear('background'),
          () => waitFor,
          () => attemptEnded,
          async () => old?.lease.drop(),
          () => endService('stop', old),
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
      const attemptEnded = ownership.endAttempt(updating)
      const old = ownership.letGo(updating)
      await attemptEnded
      await old?.lease.drop().catch(() => undefined)
      await endService('pause', old)
    },
    cancelWindowOperations,
    async suspend() {
      await cancelWindowOperations()
      await ownership.device?.lease.release()
    },
    deliveryPolicy: createDeliveryPolicyHooks(context.preference, ownerContext),
  }
}
