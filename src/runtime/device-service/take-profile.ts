import { chmod, rm, rmdir } from 'node:fs/promises'
import { sendControlRequest } from '#machine/device/control-client.ts'
import { journalFile, type OperationJournal, openOperationJournal } from '#machine/device/journal.ts'
import type { DeviceProfile } from '#machine/device/profile.ts'
import { isBusy } from '#machine/private-database.ts'
import { ensurePrivateFolder } from '#machine/private-files.ts'

/** An older service may still be ending its commands. */
const patienceMs = 8_000
const betweenLooksMs = 100

/** Whoever holds the journal is the service of its profile. Null when another one serves it. */
export async function takeJournal(profile: DeviceProfile, token: string): Promise<OperationJournal | null> {
  const deadline = performance.now() + patienceMs
  for (;;) {
    try {
      return await openOperationJournal(journalFile(profile), betweenLooksMs)
    } catch (error) {
      if (!isBusy(error) || performance.now() > deadline) throw error
    }
    const running = await sendControlRequest(profile, token, 'status').catch(() => null)
    if (running?.ok) return null
  }
}

/** Makes the place where the service listens. Only for the holder of the journal: what lies there is left over. */
export async function prepareEndpoint({ runtimeDirectory, endpoint }: DeviceProfile): Promise<void> {
  if (process.platform === 'win32') return
  await ensurePrivateFolder(runtimeDirectory, `Another user of this computer owns ${runtimeDirectory}`)
  await chmod(runtimeDirectory, 0o700)
  await rm(endpoint, { force: true })
}

export async function removeEndpoint({ runtimeDirectory, endpoint }: DeviceProfile): Promise<void> {
  if (process.platform === 'win32') return
  await rm(endpoint, { force: true })
  await rmdir(runtimeDirectory).catch(() => undefined)
}
