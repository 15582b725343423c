import type { Channel } from '#shared/channel-identity.ts'
import { type DeviceAnswer, type DeviceApi, isRegistryAnswer } from './device-api.ts'
import { type DeviceRecord, isDeviceRecord } from './device-record.ts'

const unchecked = 'Could not check this computer registration'

/** Looks computers up during one connect; the first page is read once. */
export interface RegistryLookup {
  /** False where the service knows no devices. */
  isAvailable(): Promise<boolean>
  find(nativeDeviceId: string): Promise<DeviceRecord | null>
}

export function createRegistryLookup(
  api: DeviceApi,
  channel: Channel,
  signal: AbortSignal,
  assertCurrent: () => void,
): RegistryLookup {
  let first: Promise<DeviceAnswer> | null = null
  const read = (cursor?: string) =>
    api.request({ method: 'GET', path: '', query: { include_revoked: true, cursor }, signal })

  return {
    async isAvailable() {
      const { data, status } = await (first ??= read())
      assertCurrent()
      if (status === 404) return false
      if (!isRegistryAnswer(data)) throw new Error(unchecked)
      return true
    },
    async find(nativeDeviceId) {
      const seen = new Set<string>()
      let cursor: string | undefined
      for (;;) {
        const { data } = await (cursor === undefined ? (first ??= read()) : read(cursor))
        assertCurrent()
        if (!isRegistryAnswer(data) || !Array.isArray(data.devices)) throw new Error(unchecked)
        const devices = data.devices.filter(isDeviceRecord)
        const found = devices.find((one) => one.native_device_id === nativeDeviceId && one.channel === channel)
        if (found) return found
        if (typeof data.next_cursor !== 'string' || data.next_cursor === '') return null
        cursor = data.next_cursor
        if (seen.has(cursor)) throw new Error('Invalid device registry pagination')
        seen.add(cursor)
      }
    },
  }
}
