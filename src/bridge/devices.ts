import type { DeviceControlState, LocalDeviceStatus } from '#shared/device-status.ts'

/** This computer's own connection, as the Devices dialog shows it. */
export interface DevicesNativeStatus {
  readonly supported: boolean
  /** Works after the window is closed, and starts at login. */
  readonly enabled: boolean
  readonly canChange: boolean
  readonly deviceId: string | null
  readonly pending: boolean
  readonly message?: string | undefined
  /** The dialog may offer to connect again. */
  readonly connectionRetryable?: boolean | undefined
  readonly control?: DeviceControlState | undefined
}

export type DeviceRemovalAnswer =
  | { readonly cancelled: true }
  | { readonly cancelled: false; readonly complete: boolean; readonly removed: number }

export type DevicePermission = 'accessibility' | 'screen-recording'

/** What the page does with this computer as a device. */
export interface DeviceOperations {
  devicesAvailable(): boolean
  deviceBackgroundStatus(): DevicesNativeStatus
  setDeviceBackground(enabled: boolean): DevicesNativeStatus
  removeDeviceServices(): DeviceRemovalAnswer
  /** The service's record of this computer; null when nothing was connected. */
  connectDevice(): unknown
  /** True when something was tried. */
  recheckDevice(): boolean
  pickDeviceProjectFolders(deviceId: string): readonly string[] | null
  /** Null for every computer but this one. */
  localDeviceStatus(deviceId: string): LocalDeviceStatus | null
  enableLocalDevice(deviceId: string): LocalDeviceStatus | null
  disableLocalDevice(deviceId: string): LocalDeviceStatus | null
  setDeviceComputerControl(deviceId: string, enabled: boolean): LocalDeviceStatus | null
  currentComputerControl(): { readonly deviceId: string; readonly computer: LocalDeviceStatus['computer'] } | null
  requestDeviceComputerPermission(deviceId: string, permission: DevicePermission): void
}

export interface DeviceEvents {
  onDeviceBackgroundChanged: null
}

export const deviceOperations: Record<keyof DeviceOperations, true> = {
  devicesAvailable: true,
  deviceBackgroundStatus: true,
  setDeviceBackground: true,
  removeDeviceServices: true,
  connectDevice: true,
  recheckDevice: true,
  pickDeviceProjectFolders: true,
  localDeviceStatus: true,
  enableLocalDevice: true,
  disableLocalDevice: true,
  setDeviceComputerControl: true,
  currentComputerControl: true,
  requestDeviceComputerPermission: true,
}
