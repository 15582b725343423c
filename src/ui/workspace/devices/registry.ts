import type { Device } from '#ui/state/api/device-records.ts'
import type { DeviceRegistry } from '#ui/state/cache/types.ts'

/** Reads the service again; fails when that fails. */
export const readRegistry = ({ collection }: DeviceRegistry): Promise<unknown> =>
  collection.utils.refetch({ throwOnError: true })

/** The computer as it is known right now, for work that began with an older record. */
export const currentDevice = ({ collection }: DeviceRegistry, deviceId: string): Device | undefined =>
  collection.get('registry')?.value?.find(({ id }) => id === deviceId)

/** Fails with these words in place of the service's own. */
export async function orSay<T>(failure: string, work: () => Promise<T>): Promise<T> {
  try {
    return await work()
  } catch {
    throw new Error(failure)
  }
}
