import type { SecretStore } from '#platform/contract.ts'
import { singleFlight } from '#shared/single-flight.ts'

export interface ProtectedStorage {
  isAvailable(): Promise<boolean>
  encrypt(text: string): Promise<Uint8Array>
  decrypt(data: Uint8Array): Promise<string>
}

const hasSynchronousPrefix = (data: Uint8Array): boolean =>
  Buffer.from(data.subarray(0, 3)).toString('latin1') === 'v11'

/**
 * Secrets of the application, under a key that only the operating system's secret store holds. Never in clear text. A
 * process without a window makes no new key, for which the person would have to choose a password.
 */
export function createProtectedStorage(
  store: SecretStore,
  platform: NodeJS.Platform,
  options?: { readonly onlyExistingKey: boolean },
): ProtectedStorage {
  const isLinux = platform === 'linux'
  const isUsable = () => store.isEncryptionAvailable() && store.selectedBackend() !== 'basic_text'
  // Asked before each use: the person may have unlocked the store meanwhile.
  const opened = singleFlight(() => store.open(options))

  return {
    async isAvailable() {
      await opened()
      return isLinux ? isUsable() : store.isAsyncEncryptionAvailable()
    },
    async encrypt(text) {
      await opened()
      if (!isLinux) return store.encryptAsync(text)
      if (!isUsable()) throw new Error('Protected credential storage is unavailable')
      return store.encrypt(text)
    },
    async decrypt(data) {
      await opened()
      try {
        return (await store.decryptAsync(data)).result
      } catch (error) {
        if (isLinux && hasSynchronousPrefix(data) && isUsable()) return store.decrypt(data)
        throw error
      }
    },
  }
}
