import { lstat, mkdir, readdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { hasOnlyMembers, isObject } from '#shared/checks.ts'
import { parseJson } from '#shared/readers.ts'
import type { Channel } from '#shared/channel-identity.ts'
import { createPrivateFile, ensurePrivateFolder, examineFolder, isMissing, readPrivateFile } from '../private-files.ts'
import { channelDirectory, createDeviceProfile, type DeviceProfile } from './profile.ts'

/** Says in a profile's folder whose it is, since the folder's name cannot be turned back. */
export interface ProfileInventory {
  readonly version: 1
  readonly channel: string
  readonly apiOrigin: string
  readonly scope: string
}

const members = ['version', 'channel', 'apiOrigin', 'scope'] as const
const inventoryFile = ({ dataDirectory }: Pick<DeviceProfile, 'dataDirectory'>) => join(dataDirectory, 'profile.json')

export async function ensureChannelDirectories(profile: Pick<DeviceProfile, 'appData' | 'channel'>): Promise<void> {
  const folder = channelDirectory(profile)
  for (const path of [dirname(folder), folder]) {
    await mkdir(path, { mode: 0o700 }).catch((error: NodeJS.ErrnoException) => {
      if (error.code !== 'EEXIST') throw error
    })
    await examineFolder(path, 'Unsafe device channel directory')
  }
}

export async function readProfileInventory(path: string): Promise<ProfileInventory> {
  const content = await readPrivateFile(path, { maxBytes: 2048, unsafe: 'Unsafe device profile inventory' })
  const inventory = parseJson(content.toString())
  const isValid =
    isObject(inventory) &&
    hasOnlyMembers(inventory, members) &&
    inventory.version === 1 &&
    [inventory.channel, inventory.apiOrigin, inventory.scope].every((member) => typeof member === 'string')
  if (!isValid) throw new Error('Invalid device profile inventory')
  return inventory as unknown as ProfileInventory
}

/** Before anything private is written there. */
export async function ensureProfileInventory(profile: DeviceProfile): Promise<void> {
  await ensureChannelDirectories(profile)
  await ensurePrivateFolder(profile.dataDirectory, 'Unsafe device profile directory')
  const { channel, apiOrigin, scope } = profile
  const own: ProfileInventory = { version: 1, channel, apiOrigin, scope }
  const file = inventoryFile(profile)
  const found = await readProfileInventory(file).catch((error: unknown) => {
    if (isMissing(error)) return null
    throw error
  })
  if (!found && (await createPrivateFile(file, JSON.stringify(own)))) return
  const stored = found ?? (await readProfileInventory(file))
  if (members.some((member) => stored[member] !== own[member])) throw new Error('Device profile inventory changed')
}

export interface ChannelProfileListing {
  readonly profiles: readonly DeviceProfile[]
  /** How many look like profiles and cannot be read as one. */
  readonly unknown: number
  /** Folders of profiles without an inventory; they count as unknown too. */
  readonly unindexed: readonly string[]
}

async function readProfile(appData: string, channel: Channel, dataDirectory: string): Promise<DeviceProfile> {
  const inventory = await readProfileInventory(inventoryFile({ dataDirectory }))
  const profile = createDeviceProfile({ appData, channel, apiOrigin: inventory.apiOrigin })
  const isOwn =
    inventory.channel === channel && inventory.scope === profile.scope && profile.dataDirectory === dataDirectory
  if (!isOwn) throw new Error('Device profile inventory changed')
  return profile
}

export async function listChannelProfiles(appData: string, channel: Channel): Promise<ChannelProfileListing> {
  const folder = channelDirectory({ appData, channel })
  const profiles: DeviceProfile[] = []
  const unindexed: string[] = []
  let unknown = 0
  let names: readonly string[]
  try {
    for (const path of [dirname(folder), folder]) await examineFolder(path, 'Unsafe device channel inventory')
    names = await readdir(folder)
  } catch (error) {
    if (isMissing(error)) return { profiles, unknown, unindexed }
    throw error
  }
  if (names.length > 1024) throw new Error('Device channel inventory is too large')
  for (const name of names.filter((one) => /^[0-9a-f]{24}$/.test(one))) {
    const path = join(folder, name)
    try {
      if (!(await lstat(path)).isDirectory()) throw new Error('Not a profile')
      profiles.push(await readProfile(appData, channel, path))
    } catch (error) {
      unknown += 1
      if (isMissing(error)) unindexed.push(path)
    }
  }
  return { profiles, unknown, unindexed }
}
