import { createPrivateKey, createPublicKey, generateKeyPairSync, type KeyObject, sign } from 'node:crypto'
import { join } from 'node:path'
import { digestOf } from '../digest.ts'
import { createPrivateFile, ensurePrivateFolder, isMissing, readPrivateFile } from '../private-files.ts'

/** The key pair by which the cloud knows this computer. */
export interface NativeIdentity {
  /** SHA-256 of the public key. */
  readonly deviceId: string
  readonly publicKey: string
  signPayload(text: string): string
}

const keyFile = (stateDirectory: string) => join(stateDirectory, 'identity.pem')

function identityOf(privateKey: KeyObject): NativeIdentity {
  const publicKey = createPublicKey(privateKey).export({ type: 'spki', format: 'der' })
  return {
    deviceId: digestOf(publicKey),
    publicKey: publicKey.toString('base64url'),
    signPayload: (text) => sign(null, Buffer.from(text), privateKey).toString('base64url'),
  }
}

/** The identity that is kept in a folder, or null. */
export async function loadHostIdentity(stateDirectory: string): Promise<NativeIdentity | null> {
  try {
    const pem = await readPrivateFile(keyFile(stateDirectory), {
      maxBytes: 2048,
      unsafe: 'Unsafe native identity key',
      ownerOnly: true,
    })
    const privateKey = createPrivateKey(pem)
    if (privateKey.asymmetricKeyType !== 'ed25519') throw new Error('Invalid native identity key')
    return identityOf(privateKey)
  } catch (error) {
    if (isMissing(error)) return null
    throw error
  }
}

/** The identity that is kept in a folder, made when there is none. */
export async function createNodeHostIdentityV1(options: {
  readonly stateDirectory: string
  readonly signal?: AbortSignal
}): Promise<NativeIdentity> {
  const { stateDirectory, signal } = options
  signal?.throwIfAborted()
  await ensurePrivateFolder(stateDirectory, 'Unsafe native identity directory')
  const existing = await loadHostIdentity(stateDirectory)
  if (existing) return existing
  signal?.throwIfAborted()
  const { privateKey } = generateKeyPairSync('ed25519')
  // Another process may be first; then its key holds.
  await createPrivateFile(keyFile(stateDirectory), privateKey.export({ type: 'pkcs8', format: 'pem' }))
  return (await loadHostIdentity(stateDirectory))!
}
