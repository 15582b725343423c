import { createLocalHostClient, InvalidHostKey, readHostKey } from '#machine/local-agents/client.ts'
import type { LocalProfile } from '#machine/local-agents/profile.ts'
import { isBusy, isDamaged } from '#machine/private-database.ts'
import { isMissing, writePrivateFile } from '#machine/private-files.ts'
import { pause } from '#shared/clock.ts'
import { randomBytes } from 'node:crypto'
import { type Catalog, openCatalog, replaceDamagedCatalog } from './storage/catalog.ts'

/** An older host may still be ending its turns. */
const patienceMs = 15_000
const betweenTriesMs = 50

/** Null when a host of the same build serves the profile: of several that start together one stays. */
export async function takeProfile(profile: LocalProfile, build: string): Promise<Catalog | null> {
  const client = createLocalHostClient(profile)
  const deadline = performance.now() + patienceMs
  for (;;) {
    try {
      return await openCatalog(profile.database, 0).catch(async (error: unknown) => {
        if (!isDamaged(error)) throw error
        // It would keep the person from their agents for good.
        await replaceDamagedCatalog(profile.database, patienceMs)
        return openCatalog(profile.database, 0)
      })
    } catch (error) {
      if (!isBusy(error) || performance.now() > deadline) throw error
    }
    const running = await client.request('hello').catch(() => null)
    if (running?.build === build) return null
    await pause(betweenTriesMs)
  }
}

/** The key that stands there, so that nobody who has read it is shut out. Only for the holder of the profile. */
export async function ensureHostKey(profile: LocalProfile): Promise<string> {
  try {
    return await readHostKey(profile)
  } catch (error) {
    if (!isMissing(error) && !(error instanceof InvalidHostKey)) throw error
  }
  const key = randomBytes(32).toString('hex')
  await writePrivateFile(profile.key, key)
  return key
}
