import type { DeviceOperations } from '#bridge/devices.ts'
import { createDeviceProfile, type DeviceProfile } from '#machine/device/profile.ts'
import { ignoreFailure } from '../ignore-failure.ts'
import type { BridgeHandler, CoreServices, Neighbour } from '../neighbours.ts'
import type { DeviceServices } from './services.ts'

const operations: readonly (keyof DeviceOperations)[] = [
  'devicesAvailable',
  'deviceBackgroundStatus',
  'setDeviceBackground',
  'removeDeviceServices',
  'connectDevice',
  'recheckDevice',
  'localDeviceStatus',
  'enableLocalDevice',
  'disableLocalDevice',
  'pickDeviceProjectFolders',
]

/** Without a screen to control the page would ask for it every second. */
const screenOperations: readonly (keyof DeviceOperations)[] = [
  'currentComputerControl',
  'setDeviceComputerControl',
  'requestDeviceComputerPermission',
]

/** Null where the service may not have devices of its own, as one on this machine has none in a packaged build. */
function profileOf({ platform, identity, origin }: CoreServices): DeviceProfile | null {
  try {
    return createDeviceProfile({
      appData: platform.app.folder('applicationData'),
      channel: identity.channel,
      apiOrigin: origin,
    })
  } catch {
    return null
  }
}

/** This computer's place in the core. Its code is read once the window stands. */
export function composeDevice(core: CoreServices): Neighbour {
  const profile = core.runtime && profileOf(core)
  if (!profile) return {}
  let loaded: DeviceServices | null = null
  let loading: Promise<DeviceServices> | null = null

  const load = async (): Promise<DeviceServices> => {
    const { createDeviceServices } = await import('./services.ts')
    return (loaded = createDeviceServices(core, profile))
  }
  /** A start that failed is tried again by whoever asks next. */
  const services = (): Promise<DeviceServices> =>
    (loading ??= load().catch((error: unknown) => {
      loading = null
      throw error
    }))
  const handlerOf =
    (name: keyof DeviceOperations): BridgeHandler =>
    async (caller, ...args) =>
      (await services()).handlers![name]!(caller, ...args)
  const open = (force = false) => ignoreFailure(services().then(({ open }) => open(force)))

  const offered = core.platform.screenControl ? [...operations, ...screenOperations] : operations

  return {
    handlers: Object.fromEntries(offered.map((name) => [name, handlerOf(name)])),
    sessionSteps: {
      closeApprovalWatcher: () => void loaded?.closeConsent(),
      reconnectDevice() {
        // At a start the window comes first, and asks for it then.
        if (loading) open()
      },
    },
    ownDevice: () => loaded?.ownDevice() ?? null,
    lentDevice: async () => (await loaded?.lentDevice()) ?? null,
    connectDevice: () => open(),
    disconnectDevice() {
      if (loaded) core.track(loaded.close())
    },
    resumed: () => open(true),
    // Also when this run never connected: an earlier one may have left its service running.
    beforeSessionClear: async () => (await services()).signOut(),
    // By then it is disconnected already.
    sessionKept() {
      if (loaded) open()
    },
    stageDeliveryPolicy: async (url, request) => loaded?.deliveryPolicy.stage(url, request),
    observeDeliveryPolicy: async (answer) => loaded?.deliveryPolicy.observe(answer),
    prepareUpdate: async () => (await services()).pause(),
    recoverUpdate: async () => loaded?.resume(),
    beforeSessionChange: () => loaded?.assertNotRemoving(),
    confirmQuit: async () => (await loaded?.confirmQuit()) ?? true,
    beforeQuit: async () => loaded?.close(),
    willQuit: () => loaded?.end(),
  }
}
