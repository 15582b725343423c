import type { DevicesNativeStatus } from '#bridge/devices.ts'
import type { DeviceProfile } from '#machine/device/profile.ts'
import type { LocalDeviceStatus } from '#shared/device-status.ts'
import type { CoreServices, Neighbour, OwnDevice } from '../neighbours.ts'
import { ignoreFailure } from '../ignore-failure.ts'
import { isSameSession } from '../session/credentials.ts'
import { createConsent } from './access/consent.ts'
import { openBackgroundStartup } from './background/open.ts'
import { createDeviceRemoval } from './removal/removal.ts'
import { createLocalQuestions } from './access/questions.ts'
import { createDeviceConnectionManager } from './connection/manager.ts'
import { connectOrReconnectDevice } from './connection/reconnect.ts'
import { createDeviceRecoveryScheduler } from './connection/recovery-scheduler.ts'
import { createDeviceSynchronization } from './connection/synchronize.ts'
import { chooseProjectFolders } from './project-folders.ts'
import { DeviceRevokedError } from './registry/pair-device.ts'

const unknownBackground = { supported: false, enabled: false, canChange: false, pending: false }
const closing = 'Quillmar is closing or updating'

/** This computer as a device of the organization. Loaded once the window stands. */
export function createDeviceServices(core: CoreServices, profile: DeviceProfile) {
  const { platform, identity, protection, credentials } = core
  const isLeaving = () => core.isLeaving() || removal.isRunning
  const changed = () => {
    core.tellPage('onDeviceBackgroundChanged', null)
    core.lendingChanged()
  }

  const connection = createDeviceConnectionManager({
    profile,
    runtime: core.runtime,
    client: core.client,
    credentials,
    name: platform.app.hostName,
    protection: core.protection,
    executable: platform.app.interpreter,
    lost: () => void synchronization.open(),
    beforeReset: () => background.disableForSignOut(),
  })
  const background = openBackgroundStartup({
    app: platform.app,
    identity,
    profile,
    protection,
    connection,
    prepareEnable: () => synchronization.idle(),
    ask: platform.questions.ask,
    changed,
  })
  const consent = createConsent({
    find(deviceId) {
      try {
        return connection.localAccess(deviceId)
      } catch {
        // It belongs to a sign-in that has ended.
        return null
      }
    },
    questionsFor: (access) =>
      createLocalQuestions({
        questions: platform.questions,
        dialogs: platform.dialogs,
        homeFolder: platform.app.folder('home'),
        access,
      }),
    isLeaving,
    track: core.track,
  })
  const isAllowed = () => Boolean(credentials()?.organizationId) && core.mainWindow() !== null && !isLeaving()
  const synchronization = createDeviceSynchronization({
    connection,
    isAllowed,
    restoreConsent: consent.restore,
    closeConsent: consent.close,
    reconcileBackground: background.reconcile,
    changed,
  })
  const removal = createDeviceRemoval({
    app: platform.app,
    identity,
    protection,
    origin: core.origin,
    ask: platform.questions.ask,
    isLeaving: core.isLeaving,
    async prepare() {
      await background.pauseForUpdate()
      await connection.pauseForUpdate()
      await consent.close()
    },
    setWarning: synchronization.setWarning,
    finished: background.unpauseAfterUpdate,
  })
  const recovery = createDeviceRecoveryScheduler({
    needed: () =>
      isAllowed() && !connection.busy && (synchronization.warning?.automaticRetry === true || connection.disconnected),
    recover: () => synchronization.open(),
  })
  recovery.start()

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
      return { ...unknownBackground, deviceId: ownDevice()?.deviceId ?? null, message }
    })
    return {
      ...status,
      pending: status.pending || connection.busy,
      ...(warning && { message: warning.message, connectionRetryable: warning.connectionRetryable }),
      ...(control && { control }),
    }
  }

  /** The questions of the old device wait until it is known which one is connected now. */
  async function connect() {
    const session = credentials()
    const assertCurrent = () => {
      const isSame = session !== null && isSameSession(credentials(), session)
      if (!isSame || isLeaving()) throw new Error('Your sign-in or computer connection changed. Try again.')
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
    if (isAllowed() && !connection.busy && (await connection.isRevoked())) {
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

  const handlers: Neighbour['handlers'] = {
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
    setDeviceComputerControl(_, deviceId, enabled) {
      assertOpen()
      if (typeof deviceId !== 'string' || typeof enabled !== 'boolean') throw new Error('Choose a connected computer')
      const access = connection.localAccess(deviceId)
      if (!access) throw new Error('Reconnect this computer before changing computer control')
      return access.computer(enabled)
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

  function ownDevice(): OwnDevice | null {
    try {
      const owner = connection.owned()
      const access = connection.localAccess(owner?.binding.deviceId)
      if (!owner || !access) return null
      const { deviceId, organizationId } = owner.binding
      return { deviceId, organizationId, userId: owner.userId, codexRelay: access.codexRelay }
    } catch {
      // It belongs to a sign-in that has ended.
      return null
    }
  }

  return {
    handlers,
    ownDevice,
    open: synchronization.open,
    close: synchronization.close,
    closeConsent: consent.close,
    deliveryPolicy: connection.deliveryPolicy,
    async lentDevice(): Promise<string | null> {
      const deviceId = connection.owned()?.binding.deviceId ?? null
      return (await statusOf(deviceId))?.enabled ? deviceId : null
    },
    /** Rejects when something might still run for the account that is leaving. */
    async signOut(): Promise<void> {
      await connection.reset(consent.close())
      synchronization.setWarning(null)
    },
    confirmQuit: background.confirmQuit,
    assertNotRemoving() {
      if (removal.isRunning) throw new Error('Wait for the desktop update to finish before signing out')
    },
    async pause(): Promise<void> {
      await consent.close()
      await background.pauseForUpdate()
      await connection.pauseForUpdate()
      await synchronization.idle()
    },
    async resume(): Promise<void> {
      background.unpauseAfterUpdate()
      consent.restore(await connection.restore())
      synchronization.setWarning(null)
      await background.reconcile()
    },
    end: recovery.stop,
  }
}

export type DeviceServices = ReturnType<typeof createDeviceServices>
