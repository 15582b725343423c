import { listChannelProfiles } from '#machine/device/inventory.ts'
import { beginDeviceRemoval } from '#machine/device/maintenance.ts'
import type { DeviceProfile } from '#machine/device/profile.ts'
import type { App } from '#platform/contract.ts'
import type { ChannelIdentity } from '#shared/channel-identity.ts'
import type { ProtectedStorage } from '../../setup/protected-storage.ts'
import { resolveDeviceStartup } from '../background/startup.ts'
import { recoverInventory } from './recover-inventories.ts'
import { removeProfile } from './remove-profile.ts'

export interface DeviceRemovalResult {
  readonly channel: string
  /** How many services this computer was ever connected to. */
  readonly profiles: number
  readonly removed: number
  /** How many folders look like one and cannot be read. */
  readonly unknown: number
  /** The scopes of those with a failure. */
  readonly failed: readonly string[]
  readonly complete: boolean
}

export interface DeviceRemovalOptions extends Pick<DeviceProfile, 'appData' | 'channel'> {
  readonly apiOrigin?: string | undefined
  readonly protection: ProtectedStorage
  /** Ends what this process holds itself, once nobody else can connect any more. */
  prepareRemoval?(): Promise<void>
  removeStartup(profile: DeviceProfile): Promise<void>
}

/** Removes this computer as a device of every service that it was ever connected to. */
export async function removeChannelDevices(options: DeviceRemovalOptions): Promise<DeviceRemovalResult> {
  const { appData, channel, apiOrigin, protection, removeStartup } = options
  // Also tells every process of ours that nothing may be started again.
  const removal = await beginDeviceRemoval({ appData, channel })
  try {
    await options.prepareRemoval?.()
    for (const folder of (await listChannelProfiles(appData, channel)).unindexed) {
      // What cannot be recovered stays unknown below.
      await recoverInventory(folder, { appData, channel }, apiOrigin, protection).catch(() => undefined)
    }
    const { profiles, unknown } = await listChannelProfiles(appData, channel)
    const failed: string[] = []
    for (const profile of profiles) {
      const failures = await removeProfile(profile, protection, () => removeStartup(profile))
      if (failures.length > 0) failed.push(profile.scope)
      for (const failure of failures) console.error(failure)
    }
    const complete = failed.length === 0 && unknown === 0
    if (complete) await removal.complete()
    return { channel, profiles: profiles.length, removed: profiles.length - failed.length, unknown, failed, complete }
  } finally {
    removal.close()
  }
}

export const removeLocalDeviceConnections = (
  app: App,
  identity: ChannelIdentity,
  options: Pick<DeviceRemovalOptions, 'protection' | 'apiOrigin' | 'prepareRemoval'>,
): Promise<DeviceRemovalResult> =>
  removeChannelDevices({
    apiOrigin: process.env.QUILLMAR_DESKTOP_ORIGIN,
    ...options,
    appData: app.folder('applicationData'),
    channel: identity.channel,
    removeStartup: async (profile) => (await resolveDeviceStartup(app, identity, profile)).remove(),
  })
