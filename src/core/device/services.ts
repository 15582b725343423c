import type { DeviceProfile } from '#machine/device/profile.ts'
import { ignoreFailure } from '../ignore-failure.ts'
import { createMacComputerAccess } from '../mac-computer/driver-resource.ts'
import { type ComputerOwner, createComputerOwnerFactory } from '../mac-computer/owner.ts'
import type { CoreServices, OwnDevice } from '../neighbours.ts'
import { createConsent } from './access/consent.ts'
import { openBackgroundStartup } from './background/open.ts'
import { createDeviceRemoval } from './removal/removal.ts'
import { createLocalQuestions } from './access/questions.ts'
import { createDeviceConnectionManager } from './connection/manager.ts'
import { createDeviceRecoveryScheduler } from './connection/recovery-scheduler.ts'
import { createDeviceSynchronization } from './connection/synchronize.ts'
import { createDeviceHandlers } from './handlers.ts'

/** This computer as a device of the organization. Loaded once the window stands. */
export function createDeviceServices(core: CoreServices, profile: DeviceProfile) {
  const { platform, identity, protection, credentials } = core
  const isLeaving = () => core.isLeaving() || removal.isRunning
  const changed = () => {
    core.tellPage('onDeviceBackgroundChanged', null)
    core.lendingChanged()
  }

  const makeComputerOwner = createComputerOwnerFactory(createMacComputerAccess(platform, identity.bundleId))
  let computerOwner: ComputerOwner | null = null
  const connection = createDeviceConnectionManager({
    profile,
    runtime: core.runtime,
    client: core.client,
    credentials,
    name: platform.app.hostName,
    protection: core.protection,
    executable: platform.app.interpreter,
    findProxy: core.findProxy,
    computerFactory: makeComputerOwner && ((lease) => (computerOwner = makeComputerOwner(lease))),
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
        hasScreenControl: platform.screenControl !== undefined,
        access,
      }),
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
      isAllowed() &&
      !connection.busy &&
      (synchronization.isDue || synchronization.warning?.automaticRetry === true || connection.disconnected),
    recover: () => synchronization.open(),
  })
  recovery.start()

  const handlers = createDeviceHandlers(core, {
    connection,
    background,
    consent,
    synchronization,
    removal,
    recovery,
    isAllowed,
    isLeaving,
    changed,
    // The lease would tell it too, but some seconds later, and the person wants the mouse back now.
    observeComputer: (status) => ignoreFailure((async () => computerOwner?.observe(status))()),
  })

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
      const status = await connection.localAccess(deviceId)?.status({ isPatient: true })
      return status?.enabled ? deviceId : null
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
