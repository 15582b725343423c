import type { DevicePermission } from '#bridge/devices.ts'
import type { Platform } from '#platform/contract.ts'

const panes: Readonly<Record<DevicePermission, string>> = {
  accessibility: 'Privacy_Accessibility',
  'screen-recording': 'Privacy_ScreenCapture',
}

/** Has macOS ask the person, and opens the place where it is set. */
export async function requestComputerPermission(
  permission: unknown,
  { screenControl, opener }: Pick<Platform, 'screenControl' | 'opener'>,
  assertCurrent: () => void,
): Promise<void> {
  const isKnown = permission === 'accessibility' || permission === 'screen-recording'
  if (!screenControl || !isKnown) throw new Error('Choose a supported computer permission')
  assertCurrent()
  if (permission === 'accessibility') screenControl.askForAccessibility()
  else await screenControl.askForScreenRecording().catch(() => undefined)
  assertCurrent()
  await opener.openAddress(`x-apple.systempreferences:com.apple.preference.security?${panes[permission]}`)
}
