import type { DevicesNativeStatus } from '#bridge/devices.ts'
import type { LocalDeviceStatus } from '#shared/device-status.ts'
import { ignoreFailure } from '../ignore-failure.ts'
import { requestComputerPermission } from '../mac-computer/request-permission.ts'
import type { CoreServices, Neighbour } from '../neighbours.ts'
import type { Consent } from './access/consent.ts'
import type { DeviceBackground } from './background/open.ts'
import type { DeviceConnectionManager } from './connection/manager.ts'
import { connectOrReconnectDevice } from './connection/reconnect.ts'
import type { RecoveryScheduler } from './connection/recovery-scheduler.ts'
import type { DeviceSynchronization } from './connection/synchronize.ts'
import { chooseProjectFolders } from './project-folders.ts'
import { DeviceRevokedError } from './registry/pair-device.ts'
import type { DeviceRemoval } from './removal/removal.ts'

interface DeviceParts {
  readonly connection: DeviceConnectionManager
  readonly background: DeviceBackground
  readonly consent: Consent
  readonly synchronization: DeviceSynchronization
  readonly removal: DeviceRemoval
  readonly recovery: RecoveryScheduler
  /** Somebody is signed in to an organization, and the window stands. */
  isAllowed(): boolean
  isLeaving(): boolean
  changed(): void
  /** What the device service has just answered about the screen. */
  observeComputer(status: LocalDeviceStatus | null): void
}

const closing = 'Quillmar is closing or updating'
const unknownBackground = { supported: false, enabled: false, canChange: false, pending: false }

/** What the page may ask of this computer as a device. */
export function createDeviceHandlers(core: CoreServices, parts: DeviceParts): NonNullable<Neighbour['handlers']> {
  const { platform, credentials } = core
  const { connection, background, consent, synchronization, removal, recovery, isAllowed, isLeaving, changed } = parts

  function assertOpen(): void {
    if (isLeaving()) throw new Error(closing)
  }

  const statusOf = async (deviceId: unknown): Promise<LocalDeviceStatus | null> =>
    (await connection.localAccess(deviceId)?.status()) ?? null

  function watcherOf(deviceId: unknown, failure: string) {
    assertOpen()
    if (typeof deviceId !== 'string' || deviceId !== consent.deviceId || !consent.watcher) throw new Error(failure)
    return consent.watcher
  }

  async function backgroundStatus(): Promise<DevicesNativeStatus> {
    const { warning } = synchronization
    const control = warning ? null : await connection.helperControl().catch(() => null)
    // What is wrong with the background must not hide the rest.
    const status = await background.status().catch(({ message }: Error) => {
      return { ...unknownBackground, deviceId: core.ownDevice()?.deviceId ?? null, message }
    })
    return {
      ...status,
      pending: status.pending || connection.busy,
      ...(warning && { message: warning.message, connectionRetryable: warning.connectionRetryable }),
      // Its message tells the person to connect this computer again.
      ...(control?.state === 'stopped' && { connectionRetryable: true }),
      ...(control && { control }),
    }
  }

  /** The questions of the old device wait until it is known which one is connected now. */
  async function connect() {
    const session = credentials()
    const assertCurrent = () => {
      if (!session || session.signal.aborted || isLeaving()) {
        throw new Error('Your sign-in or computer connection changed. Try again.')
      }
    }
    assertOpen()
    const previous = consent.deviceId
    try {
      await consent.close()
      const device = await connectOrReconnectDevice(connection, assertCurrent)
      consent.restore(device?.id ?? previous)
      // Connected it is, whatever becomes of the setup.
      synchronization.setWarning(null)
      if (device) await consent.watcher?.initialize()
      // Also after the person had ended all device work.
      ignoreFailure(background.reconcile())
      return device
    } catch (error) {
      if (consent.deviceId === null) consent.restore(previous)
      if (error instanceof DeviceRevokedError) return { error: 'revoked' }
      throw error
    } finally {
      changed()
    }
  }

  async function recheck(): Promise<boolean> {
    const isRevoked = isAllowed() && !connection.busy && (await connection.isRevoked())
    // Meanwhile the window may have been closed, or the person connects it again already.
    if (isRevoked && isAllowed() && !connection.busy) {
      // Nothing here leads back to a registration that was removed, so the computer is free to be connected again.
      await connection.reset(consent.close())
      changed()
      return true
    }
    if (await recovery.check()) return true
    if (!isAllowed() || connection.busy || !(await connection.helperDisconnected())) return false
    await synchronization.open(true)
    return true
  }

  return {
    devicesAvailable: () => core.runtime !== null,
    deviceBackgroundStatus: backgroundStatus,
    setDeviceBackground(_, isEnabled) {
      if (typeof isEnabled !== 'boolean' || isLeaving()) throw new Error('Background settings are unavailable')
      return background.set(isEnabled)
    },
    removeDeviceServices() {
      const removed = removal.run()
      core.track(removed)
      return removed
    },
    connectDevice: connect,
    recheckDevice: recheck,
    localDeviceStatus(_, deviceId) {
      if (typeof deviceId !== 'string') throw new Error('Choose a connected computer')
      return statusOf(deviceId)
    },
    async enableLocalDevice(_, deviceId) {
      await watcherOf(deviceId, 'Reconnect this computer before allowing local tasks').enable()
      core.lendingChanged()
      return statusOf(deviceId)
    },
    async disableLocalDevice(_, deviceId) {
      await watcherOf(deviceId, 'Reconnect this computer before changing local tasks').disable()
      core.lendingChanged()
      // Nobody answers while the service starts again.
      return statusOf(deviceId).catch(() => null)
    },
    async currentComputerControl() {
      const deviceId = connection.owned()?.binding.deviceId
      const computer = (await statusOf(deviceId))?.computer
      return deviceId !== undefined && computer ? { deviceId, computer } : null
    },
    async setDeviceComputerControl(_, deviceId, enabled) {
      assertOpen()
      if (typeof deviceId !== 'string' || typeof enabled !== 'boolean') throw new Error('Choose a connected computer')
      const access = connection.localAccess(deviceId)
      if (!access) throw new Error('Reconnect this computer before changing computer control')
      const status = await access.computer(enabled)
      parts.observeComputer(status)
      return status
    },
    async requestDeviceComputerPermission(_, deviceId, permission) {
      assertOpen()
      const access = connection.localAccess(deviceId)
      const status = await access?.status()
      if (!access || status?.access !== 'machine') {
        throw new Error('Connect this computer before changing OS permissions')
      }
      await requestComputerPermission(permission, platform, () => {
        access.assertCurrent()
        assertOpen()
      })
    },
    pickDeviceProjectFolders(_, deviceId) {
      const access = connection.localAccess(deviceId)
      if (!access || !core.mainWindow() || isLeaving()) {
        throw new Error('Reconnect this computer before choosing folders')
      }
      return chooseProjectFolders(platform.dialogs, () => {
        access.assertCurrent()
        assertOpen()
      })
    },
  }
}
