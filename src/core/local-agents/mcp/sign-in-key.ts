import { randomBytes } from 'node:crypto'
import { isMissing, readPrivateFile, writePrivateFile } from '#machine/private-files.ts'
import type { LocalHostRequester } from '#shared/local-agents/methods.ts'
import type { ProtectedStorage } from '../../setup/protected-storage.ts'

/**
 * Gives the host the key under which the person's sign-ins at MCP servers rest. Their tokens change while the host works
 * alone, so it keeps them itself. Without the system's secret store there is no key, and they end with the host.
 */
export function createMcpSignInKey(file: string, protection: ProtectedStorage) {
  async function readKey(): Promise<string | null> {
    try {
      return await protection.decrypt(await readPrivateFile(file, { maxBytes: 4096, unsafe: 'Unsafe key storage' }))
    } catch (error) {
      if (isMissing(error)) return null
      // A locked store opens again; a key that is lost for good must not keep the next one away.
      if (!(await protection.isAvailable())) throw error
      return null
    }
  }

  async function makeKey(): Promise<string> {
    const key = randomBytes(32).toString('hex')
    await writePrivateFile(file, await protection.encrypt(key))
    return key
  }

  return async (host: LocalHostRequester): Promise<void> => {
    if (!(await protection.isAvailable())) return
    await host.request('unlockMcpSignIns', { key: (await readKey()) ?? (await makeKey()) })
  }
}
