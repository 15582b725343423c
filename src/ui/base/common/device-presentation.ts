import { buildSettings } from '#shared/build-settings.ts'

export const deviceAccessTabs = [
  { id: 'files', label: 'Files' },
  { id: 'processes', label: 'Commands' },
  { id: 'harnesses', label: 'Coding tools' },
  { id: 'browser', label: 'Browser' },
  { id: 'computer', label: 'Screen control' },
] as const

export type DeviceAccessTabId = (typeof deviceAccessTabs)[number]['id']

export const deviceAccessTabIds: readonly DeviceAccessTabId[] = deviceAccessTabs.map(({ id }) => id)

export const userBrowserAccessOptions = [
  { value: 'off', label: 'Off', description: 'Agents only use Quillmar’s browser.' },
  { value: 'agent_tabs', label: 'Tabs they open or you share', description: 'You approve each tab you share.' },
  { value: 'all_tabs', label: 'All tabs', description: 'Agents can see and use every open tab.' },
] as const

export const deviceConnectionStatusLabels = {
  registered: 'Registered',
  connected: 'Connected',
  offline: 'Offline',
  unknown: 'Status unavailable',
  revoked: 'Revoked',
} as const

export function deviceStatusLabel(status: string): string {
  const labels: Readonly<Record<string, string>> = deviceConnectionStatusLabels
  return Object.hasOwn(labels, status) ? labels[status]! : deviceConnectionStatusLabels.registered
}

export const devicePlatforms = {
  darwin: { mark: 'macos', label: 'macOS' },
  win32: { mark: 'windows', label: 'Windows' },
  linux: { mark: 'linux', label: 'Linux' },
} as const

/** Selects the "Add device" entry in place of a computer. */
export const addDeviceSelection = 'add-device'

const downloadPage = `${buildSettings.webOrigin}/download`

export const addDeviceSteps = [
  { title: 'Install Quillmar on that computer', note: `Get the app for Mac, Windows or Linux at ${downloadPage}.` },
  { title: 'Sign in', note: 'Use the same account and organization as here.' },
  { title: 'Connect it', note: 'Open Devices there and choose Connect this computer. It shows up in this list.' },
  {
    title: 'Add projects and allow agents',
    note: 'Pick the folders to offer and which agents may use the computer.',
  },
] as const

export interface ConnectThisComputerState {
  /** This build can connect this computer. */
  readonly available: boolean
  /** The organization's list of devices has loaded. */
  readonly registryReady: boolean
  readonly native?:
    | { readonly deviceId?: string | null; readonly connectionRetryable?: boolean; readonly pending?: boolean }
    | null
    | undefined
  /** Why the person's last attempt failed. */
  readonly manualError?: string | null | undefined
  readonly connecting: boolean
}

/** Whether "Connect this computer" is offered, and in which state. */
export function connectThisComputerAction({
  available,
  registryReady,
  native,
  manualError,
  connecting,
}: ConnectThisComputerState): { pending: boolean; disabled: boolean } | null {
  if (!available || !registryReady) return null
  if (native?.deviceId && !native.connectionRetryable && !manualError) return null
  const pending = connecting || Boolean(native?.pending)
  return { pending, disabled: pending }
}
