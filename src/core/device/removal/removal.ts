import type { App } from '#platform/contract.ts'
import type { DeviceRemovalAnswer } from '#bridge/devices.ts'
import type { ChannelIdentity } from '#shared/channel-identity.ts'
import { agrees, type Ask } from '../../ask.ts'
import type { ProtectedStorage } from '../../setup/protected-storage.ts'
import type { DeviceWarning } from '../connection/reconnect.ts'
import { removeLocalDeviceConnections } from './remove-channel.ts'

/** The person's own wish, from the Devices dialog. */
export interface DeviceRemoval {
  /** Nothing else may change this computer's connection meanwhile, and a quit waits. */
  readonly isRunning: boolean
  run(): Promise<DeviceRemovalAnswer>
}

export function createDeviceRemoval(options: {
  readonly app: App
  readonly identity: ChannelIdentity
  readonly protection: ProtectedStorage
  readonly origin: string
  readonly ask: Ask
  isLeaving(): boolean
  /** Ends what this process holds of the device service. */
  prepare(): Promise<void>
  setWarning(warning: DeviceWarning | null): void
  /** Runs in every outcome. */
  finished(): void
}): DeviceRemoval {
  const { app, identity, protection, origin, ask } = options
  let isRunning = false

  async function askAndRemove(): Promise<DeviceRemovalAnswer> {
    const isWanted = await agrees(ask, {
      title: 'Remove local device connections?',
      message: 'Stop and remove this app’s local device connections?',
      note: 'This stops device work and background startup for every backend used by this app channel. Local permissions are cleared. Your workspace files, native identity and activity receipts are kept. Cloud agents remain available; reconnect this computer later to use it again.',
      agree: 'Remove local connections',
    })
    if (!isWanted) return { cancelled: true }
    const { complete, removed } = await removeLocalDeviceConnections(app, identity, {
      protection,
      apiOrigin: origin,
      prepareRemoval: options.prepare,
    })
    options.setWarning(
      complete
        ? null
        : {
            message: 'Some device services need attention. Retry removing local connections.',
            connectionRetryable: false,
          },
    )
    return { cancelled: false, complete, removed }
  }

  return {
    get isRunning() {
      return isRunning
    },
    async run() {
      if (isRunning || options.isLeaving()) throw new Error('Device services are already changing')
      isRunning = true
      try {
        return await askAndRemove()
      } finally {
        isRunning = false
        options.finished()
      }
    },
  }
}
