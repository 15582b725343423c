import type { DeviceBinding } from '#machine/device/binding.ts'
import type { CodingToolStatus, LocalDeviceStatus } from '#shared/device-status.ts'
import type { LocalPermissions } from '#machine/device/local-permissions.ts'
import type { DeviceConnectionTarget } from '#machine/device/target.ts'
import type { Screen } from './commands/screen.ts'

export const isBindingOf = (binding: DeviceBinding, { organizationId, connection }: DeviceConnectionTarget): boolean =>
  binding.organizationId === organizationId &&
  binding.deviceId === connection.device_id &&
  binding.nativeDeviceId === connection.native_device_id &&
  binding.pairingGeneration === connection.pairing_generation

/** A setup that was made for another registration is none of this one. */
export function localStatusOf(
  setup: LocalPermissions | null,
  target: DeviceConnectionTarget | null,
  providers: readonly CodingToolStatus[],
  screen: Screen,
): LocalDeviceStatus {
  if (!setup || !target || !isBindingOf(setup.binding, target)) return { enabled: false, access: 'projects', roots: [] }
  const { binding, access, roots } = setup
  const enabled = roots.length > 0
  // With single projects they are refused.
  const tools = enabled && access === 'machine' && { providers }
  const computer = screen.status(setup)
  return { binding, enabled, access, roots: roots.map(({ path }) => path), ...tools, ...(computer && { computer }) }
}
