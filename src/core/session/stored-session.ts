import { readFile, rm } from 'node:fs/promises'
import { writePrivateFile } from '#machine/private-files.ts'
import { isObject } from '#shared/checks.ts'
import type { ProtectedStorage } from '../setup/protected-storage.ts'
import type { SessionCredentials } from '../service/credentials.ts'

export interface SessionStorage {
  read(): Promise<SessionCredentials | null>
  write(credentials: SessionCredentials): Promise<void>
  clear(): Promise<void>
}

const unavailable = 'Credential storage unavailable'

async function readIfPresent(file: string): Promise<Uint8Array | null> {
  try {
    return await readFile(file)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null
    throw error
  }
}

/** The sign-in in one encrypted file. A record of another service origin counts as none. */
export function createStoredSession(options: {
  readonly file: string
  readonly origin: string
  readonly protection: ProtectedStorage
}): SessionStorage {
  const { file, origin, protection } = options
  return {
    async read() {
      const data = await readIfPresent(file)
      if (!data) return null
      if (!(await protection.isAvailable())) throw new Error(unavailable)
      const record: unknown = JSON.parse(await protection.decrypt(data))
      if (!isObject(record) || record.origin !== origin) return null
      const { token, userId, organizationId } = record
      if (typeof token !== 'string' || typeof userId !== 'string') throw new Error('Invalid saved credentials')
      return { token, userId, organizationId: typeof organizationId === 'string' ? organizationId : null }
    },
    async write({ token, userId, organizationId }) {
      if (!(await protection.isAvailable())) throw new Error(unavailable)
      await writePrivateFile(file, await protection.encrypt(JSON.stringify({ token, userId, organizationId, origin })))
    },
    clear: () => rm(file, { force: true }),
  }
}
