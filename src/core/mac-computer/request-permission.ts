import type { DevicePermission } from '#bridge/devices.ts'

const panes: Readonly<Record<DevicePermission, string>> = {
  accessibility: 'Privacy_Accessibility',
  'screen-recording': 'Privacy_ScreenCapture',
}

/** Has macOS ask the person, and opens the place where it is set. */
export async function requestComputerPermission(
  permission: unknown,
  system: {
    readonly platform: NodeJS.Platform
    assertCurrent(): void
    /** Whether the application is trusted; the system may ask. */
    accessibility(): void
    /** Lists what could be recorded, for which the system asks. */
    screenRecording(): Promise<unknown>
    openSettings(address: string): Promise<void>
  },
): Promise<void> {
  const isKnown = permission === 'accessibility' || permission === 'screen-recording'
  if (system.platform !== 'darwin' || !isKnown) throw new Error('Choose a supported computer permission')
  system.assertCurrent()
  if (permission === 'accessibility') system.accessibility()
  else await system.screenRecording().catch(() => undefined)
  system.assertCurrent()
  await system.openSettings(`x-apple.systempreferences:com.apple.preference.security?${panes[permission]}`)
}
