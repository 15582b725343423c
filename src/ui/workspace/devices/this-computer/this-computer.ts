import type { DesktopBridge } from '#bridge/operations.ts'
import { pageBridge } from '#ui/base/common/page-bridge.ts'
import { type Connection, createConnection } from './connection.ts'
import { createLocalDevice, type LocalDevice } from './local-device.ts'

export interface ThisComputer {
  readonly connection: Connection
  device(deviceId: string): LocalDevice
}

export function createThisComputer(bridge: Partial<DesktopBridge>): ThisComputer {
  const devices = new Map<string, LocalDevice>()
  return {
    connection: createConnection(bridge),
    device: (deviceId) => devices.getOrInsertComputed(deviceId, () => createLocalDevice(bridge, deviceId)),
  }
}

const computers = new WeakMap<object, ThisComputer>()

/**
 * The same for as long as somebody is signed in: a change may wait for the person in a window of its own, while the
 * dialog that began it closes and opens again.
 */
export const thisComputerOf = (session: object): ThisComputer =>
  computers.getOrInsertComputed(session, () => createThisComputer(pageBridge))
