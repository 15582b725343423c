import { askPatiently, isServiceAbsent, sendControlRequest } from '#machine/device/control-client.ts'
import type { DeviceServiceStatus } from '#machine/device/control-protocol.ts'
import type { DeviceControlState } from '#shared/device-status.ts'
import { createDeviceApi } from '../registry/device-api.ts'
import { DeviceRevokedError } from '../registry/pair-device.ts'
import type { OwnedDevice } from './owned-device.ts'
import { confirmRegistration } from './restore.ts'
import { type ConnectionOptions, organizationSession } from './types.ts'

/** How the connection of this computer is doing, asked of those who know. */
export interface ConnectionHealth {
  /** The person removed this computer elsewhere. */
  isRevoked(): Promise<boolean>
  /** The device service runs, and does not reach the cloud. */
  helperDisconnected(): Promise<boolean>
  helperControl(): Promise<DeviceControlState | null>
  /** Somebody keeps the device service running without the window. */
  backgroundRunning(): Promise<boolean>
}

export function createConnectionHealth(
  { profile, client, credentials }: ConnectionOptions,
  owned: () => OwnedDevice | null,
): ConnectionHealth {
  async function readStatus(): Promise<DeviceServiceStatus | null> {
    const device = owned()
    if (!device?.lease.isHeld) return null
    const result = await sendControlRequest(profile, device.service.token, 'status')
    return result.ok ? result.status : null
  }

  return {
    async isRevoked() {
      const [device, session] = [owned(), organizationSession(credentials())]
      if (!device || !session) return false
      const { record, lifetime } = device
      try {
        await confirmRegistration(createDeviceApi(client, session), record.binding, lifetime.signal)
      } catch (error) {
        return error instanceof DeviceRevokedError
      }
      return false
    },
    async helperDisconnected() {
      const { connection, control } = (await readStatus()) ?? {}
      return connection === 'disconnected' || (control?.retryable === true && control.state !== 'claiming')
    },
    helperControl: async () => (await readStatus())?.control ?? null,
    async backgroundRunning() {
      const device = owned()
      if (!device) return false
      try {
        const result = await askPatiently(profile, device.service.token, 'status', device.lifetime.signal)
        if (!result.ok) throw new Error('Could not read this computer connection')
        return result.status.controllers.background
      } catch (error) {
        if (isServiceAbsent(error)) return false
        throw error
      }
    },
  }
}
