import { pauseDeviceService } from '#machine/device/control-client.ts'
import { type DeviceServiceStatus, localControlVersion } from '#machine/device/control-protocol.ts'
import { createDeviceProfile } from '#machine/device/profile.ts'
import { ensureDeviceService, type ServiceStart } from './start-service.ts'

/** It comes from another program, which may be older than its type. */
type ReportedStatus = Partial<DeviceServiceStatus>

export const isCurrentDeviceService = ({ controllers, localControlVersion: version }: ReportedStatus): boolean =>
  controllers !== undefined && version === localControlVersion

const isNewer = ({ localControlVersion: version }: ReportedStatus) =>
  version !== undefined && !(Number.isInteger(version) && version >= 1 && version <= localControlVersion)

/** Gives a service that speaks as this build does, and replaces an older one. A newer one is left alone. */
export async function ensureCurrentDeviceService(
  start: ServiceStart,
  assertCurrent: () => void,
): Promise<DeviceServiceStatus> {
  const stillCurrent = () => {
    start.signal.throwIfAborted()
    assertCurrent()
  }
  stillCurrent()
  const running = await ensureDeviceService(start)
  stillCurrent()
  if (isCurrentDeviceService(running)) return running
  if (isNewer(running)) throw new Error('Update Quillmar to use this computer runtime')
  await pauseDeviceService(createDeviceProfile(start), start.token)
  stillCurrent()
  const replaced = await ensureDeviceService(start)
  stillCurrent()
  if (!isCurrentDeviceService(replaced)) throw new Error('This build needs the current managed device runtime')
  return replaced
}
