import { expect, test } from 'vitest'
import type { DevicesNativeStatus } from '#bridge/devices.ts'
import type { DesktopBridge } from '#bridge/operations.ts'
import { createConnection } from './connection.ts'

const statusOf = (deviceId: string | null): DevicesNativeStatus => ({
  supported: true,
  enabled: false,
  canChange: true,
  pending: false,
  deviceId,
})

test('a failure to connect is told until this computer has connected by itself', async () => {
  let deviceId: string | null = null
  const bridge: Partial<DesktopBridge> = {
    deviceBackgroundStatus: async () => statusOf(deviceId),
    async connectDevice() {
      throw new Error('Offline')
    },
  }
  const connection = createConnection(bridge)
  const errorNow = () => connection.getSnapshot().connectError
  await connection.connect()
  await connection.read()
  expect(errorNow()).toBe('unavailable')
  deviceId = 'device'
  await connection.read()
  expect(errorNow()).toBeNull()

  // Connected it is, but what agents may use could not be asked.
  await connection.connect()
  await connection.read()
  expect(errorNow()).toBe('unavailable')
})
