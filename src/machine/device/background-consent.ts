import { join } from 'node:path'
import { digestOf } from '../digest.ts'
import type { DeviceProfile } from './profile.ts'
import { readStoredFile } from './stored-file.ts'

export const backgroundConsentFile = 'background-state.bin'

/** Names the person's consent to work without the window, also for whoever cannot decrypt it. Null without one. */
export async function readBackgroundDigest({ dataDirectory }: DeviceProfile): Promise<string | null> {
  const stored = await readStoredFile(join(dataDirectory, backgroundConsentFile), {
    unsafeFolder: 'Unsafe device owner directory',
    unsafeFile: 'Unsafe background record',
    changed: 'Background record changed',
  })
  await stored?.assertSame()
  return stored && digestOf(stored.content)
}
