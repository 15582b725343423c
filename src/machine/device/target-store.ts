import { access, chmod, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { isObject } from '#shared/checks.ts'
import { parseJson } from '#shared/readers.ts'
import { ensurePrivateFolder, isMissing, readPrivateFile, writePrivateFile } from '../private-files.ts'
import { hasExactly } from './binding.ts'
import type { DeviceProfile } from './profile.ts'
import { type DeviceConnectionTarget, normalizeConnectionTarget, validateSavedTarget } from './target.ts'

/** The target with which the device service went on last. */
export interface DeviceConnectionStore {
  load(): DeviceConnectionTarget | null
  save(target: DeviceConnectionTarget): Promise<void>
  clear(): Promise<void>
}

const fileOf = ({ dataDirectory }: DeviceProfile) => join(dataDirectory, 'connection-target.json')

/** Also removes one that cannot be read any more. */
export const clearSavedTarget = (profile: DeviceProfile): Promise<void> => rm(fileOf(profile), { force: true })

/** False once somebody has ended the service for good. A service that pauses or crashes keeps its target. */
export const hasSavedTarget = (profile: DeviceProfile): Promise<boolean> =>
  access(fileOf(profile)).then(
    () => true,
    (error: unknown) => !isMissing(error),
  )

const isForeign = ({ connection }: DeviceConnectionTarget, { apiOrigin }: DeviceProfile) =>
  connection.version === 2 && connection.api_origin !== undefined && connection.api_origin !== apiOrigin

async function readTarget(file: string, profile: DeviceProfile): Promise<DeviceConnectionTarget | null> {
  let content: Buffer
  try {
    content = await readPrivateFile(file, { maxBytes: 8192, unsafe: 'Unsafe saved device connection' })
  } catch (error) {
    if (isMissing(error)) return null
    throw error
  }
  const saved = parseJson(content.toString())
  const isOwn =
    isObject(saved) &&
    hasExactly(saved, ['version', 'scope', 'target']) &&
    saved.version === 1 &&
    saved.scope === profile.scope
  if (!isOwn) throw new Error('Saved connection belongs to another device profile')
  const { target } = saved
  validateSavedTarget(target)
  if (isForeign(target, profile)) throw new Error('Saved connection belongs to another API origin')
  return target
}

export async function openNodeConnectionStore(profile: DeviceProfile): Promise<DeviceConnectionStore> {
  await ensurePrivateFolder(profile.dataDirectory, 'Unsafe device connection directory')
  await chmod(profile.dataDirectory, 0o700)
  const file = fileOf(profile)
  let current = await readTarget(file, profile)
  return {
    load: () => structuredClone(current),
    async save(target) {
      validateSavedTarget(target)
      if (isForeign(target, profile)) throw new Error('Desktop connection belongs to another API origin')
      const normalized = normalizeConnectionTarget(target)
      await writePrivateFile(file, JSON.stringify({ version: 1, scope: profile.scope, target: normalized }))
      current = normalized
    },
    async clear() {
      await clearSavedTarget(profile)
      current = null
    },
  }
}
