import { join } from 'node:path'
import { ensureProfileInventory } from '#machine/device/inventory.ts'
import { createDeviceProfile, type DeviceProfile } from '#machine/device/profile.ts'
import { openNodeConnectionStore } from '#machine/device/target-store.ts'
import { type DeviceConnectionTarget, validateSavedTarget } from '#machine/device/target.ts'
import { examineFolder, readPrivateFile } from '#machine/private-files.ts'
import { buildSettings } from '#shared/build-settings.ts'
import { isObject } from '#shared/checks.ts'
import { parseJson } from '#shared/readers.ts'
import type { ProtectedStorage } from '../../setup/protected-storage.ts'
import { openControlSecretStore } from '../records/control-secret.ts'

const secretLimitMs = 5_000
const unsafe = 'Unsafe saved device connection'

function originOf({ connection }: DeviceConnectionTarget): string | undefined {
  if (connection.version === 2) return connection.api_origin
  return new URL(connection.websocket_url).origin.replace(/^wss:/, 'https:').replace(/^ws:/, 'http:')
}

async function readSaved(folder: string): Promise<{ readonly scope: string; readonly target: DeviceConnectionTarget }> {
  await examineFolder(folder, unsafe)
  const content = await readPrivateFile(join(folder, 'connection-target.json'), { maxBytes: 8192, unsafe })
  const saved = parseJson(content.toString())
  if (!isObject(saved) || saved.version !== 1 || typeof saved.scope !== 'string') throw new Error(unsafe)
  validateSavedTarget(saved.target)
  return { scope: saved.scope, target: saved.target }
}

/**
 * Finds out which service a folder belongs to whose own note of that was lost. Nobody can turn its name back, so the
 * services that it could be are tried.
 */
export async function recoverInventory(
  folder: string,
  place: Pick<DeviceProfile, 'appData' | 'channel'>,
  apiOrigin: string | undefined,
  protection: ProtectedStorage,
): Promise<void> {
  const { scope, target } = await readSaved(folder)
  const candidates = [
    apiOrigin,
    buildSettings.productionOrigin,
    buildSettings.webOrigin,
    'http://localhost:3000',
    originOf(target),
  ]
  for (const origin of new Set(candidates.filter((one) => one !== undefined))) {
    let profile: DeviceProfile
    try {
      profile = createDeviceProfile({ ...place, apiOrigin: origin })
    } catch {
      continue
    }
    if (profile.scope !== scope || profile.dataDirectory !== folder) continue
    const hasTarget = (await openNodeConnectionStore(profile)).load() !== null
    const token = await openControlSecretStore(profile, protection, AbortSignal.timeout(secretLimitMs)).loadExisting()
    if (!hasTarget || token === null) continue
    await ensureProfileInventory(profile)
    return
  }
}
