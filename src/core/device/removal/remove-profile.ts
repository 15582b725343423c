import { lstat, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { pauseDeviceService } from '#machine/device/control-client.ts'
import { journalFile, openOperationJournal } from '#machine/device/journal.ts'
import type { DeviceProfile } from '#machine/device/profile.ts'
import { clearSavedTarget } from '#machine/device/target-store.ts'
import { endLockHolder } from '#machine/lock-holder.ts'
import { belongsToUs, isMissing } from '#machine/private-files.ts'
import type { ProtectedStorage } from '../../setup/protected-storage.ts'
import { openControlSecretStore } from '../records/control-secret.ts'
import { openDeviceOwnerStore, type OwnerRecordKind } from '../records/owner-store.ts'

const secretLimitMs = 5_000
/** A service that has just ended may still write down how its commands did. */
const journalLimitMs = 6_000
const kinds: readonly OwnerRecordKind[] = ['owner', 'background']

export async function removePermissions({ dataDirectory }: DeviceProfile): Promise<void> {
  const path = join(dataDirectory, 'local-permissions.json')
  try {
    const found = await lstat(path)
    if (!found.isFile() || !belongsToUs(found)) throw new Error('Unknown local permission file')
    await rm(path)
  } catch (error) {
    if (!isMissing(error)) throw error
  }
}

/**
 * Leaves nothing that runs or starts, and nothing that connects. The person's files stay, as do this computer's identity
 * and the journal of what was done here. Gives the failures.
 */
export async function removeProfile(
  profile: DeviceProfile,
  protection: ProtectedStorage,
  removeStartup: () => Promise<void>,
): Promise<readonly unknown[]> {
  const owners = openDeviceOwnerStore(profile, protection)
  const failures: unknown[] = []
  const attempt = async (step: () => Promise<void>) => {
    await step().catch((error: unknown) => failures.push(error))
  }

  /** What somebody wrote since is not ours to remove. */
  const seen = new Map<OwnerRecordKind, string>()
  await attempt(async () => {
    for (const kind of kinds) {
      const digest = await owners.digest(kind)
      if (digest !== null) seen.set(kind, digest)
    }
  })
  // Else it would start again what ends below.
  await attempt(removeStartup)
  await attempt(async () => {
    const secrets = openControlSecretStore(profile, protection, AbortSignal.timeout(secretLimitMs))
    const token = await secrets.loadExisting().catch(() => null)
    // A locked keyring keeps nobody from ending the service: its lock tells which process it is.
    await (token === null ? endLockHolder(journalFile(profile)) : pauseDeviceService(profile, token))
    // Nobody else has it open, so no service is left.
    const journal = await openOperationJournal(journalFile(profile), journalLimitMs)
    try {
      await clearSavedTarget(profile)
      await removePermissions(profile)
      for (const [kind, digest] of seen) await owners.clear(kind, digest)
    } finally {
      journal.close()
    }
  })
  return failures
}
