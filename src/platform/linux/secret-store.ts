import { NotAvailable, type SecretStore } from '../contract.ts'

const prefix = Buffer.from('v11')
const ivLength = 12
const tagLength = 16
const cipher = 'aes-256-gcm'

/** It takes as long as a fifth of what comes before the window, which needs none of it. */
const cryptography = () => process.getBuiltinModule('node:crypto')

export interface SecretStoreOptions {
  applicationName(): string
  /** What the command line asks for: `basic` means no protection. */
  wantedBackend(): string | undefined
}

export function createSecretStore({ applicationName, wantedBackend }: SecretStoreOptions): SecretStore {
  let key: Buffer | null = null

  const currentKey = () => {
    if (!key) throw new NotAvailable('This machine keeps no secrets')
    return key
  }

  const encrypt = (text: string) => {
    const { createCipheriv, randomBytes } = cryptography()
    const iv = randomBytes(ivLength)
    const sealing = createCipheriv(cipher, currentKey(), iv)
    const sealed = Buffer.concat([sealing.update(text, 'utf8'), sealing.final()])
    return new Uint8Array(Buffer.concat([prefix, iv, sealing.getAuthTag(), sealed]))
  }

  const decrypt = (data: Uint8Array) => {
    const bytes = Buffer.from(data)
    const start = prefix.length + ivLength
    if (!bytes.subarray(0, prefix.length).equals(prefix) || bytes.length < start + tagLength) {
      throw new Error('This is no protected data')
    }
    const opening = cryptography().createDecipheriv(cipher, currentKey(), bytes.subarray(prefix.length, start))
    opening.setAuthTag(bytes.subarray(start, start + tagLength))
    return Buffer.concat([opening.update(bytes.subarray(start + tagLength)), opening.final()]).toString('utf8')
  }

  return {
    async open({ onlyExistingKey } = { onlyExistingKey: false }) {
      if (key || wantedBackend() === 'basic') return
      // Without a key every question below answers that there is no protection.
      const { readProtectionKey } = await import('./secret-service.ts')
      key = await readProtectionKey(applicationName(), onlyExistingKey).catch((error: Error) => {
        console.warn(`No keyring could be opened: ${error.message}`)
        return null
      })
    },
    isEncryptionAvailable: () => key !== null,
    // Whichever was wanted: KWallet too is reached through the Secret Service that it offers.
    selectedBackend: () => (key ? 'gnome_libsecret' : 'basic_text'),
    isAsyncEncryptionAvailable: async () => key !== null,
    encrypt,
    decrypt,
    encryptAsync: async (text) => encrypt(text),
    decryptAsync: async (data) => ({ result: decrypt(data) }),
  }
}
