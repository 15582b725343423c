import { createPrivateKey, createPublicKey, generateKeyPairSync, type KeyObject, sign } from 'node:crypto'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { digestOf } from '../digest.ts'
import {
  createPrivateFile,
  ensurePrivateFolder,
  isMissing,
  readPrivateFile,
  writePrivateFile,
} from '../private-files.ts'

/** The key pair by which the cloud knows this computer. It rests encrypted under the profile's control token. */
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

const encrypt = (privateKey: KeyObject, token: string) =>
  privateKey.export({ type: 'pkcs8', format: 'pem', cipher: 'aes-256-cbc', passphrase: token })

/** Null when it is encrypted under another token. */
function decrypt(pem: Buffer, token: string): KeyObject | null {
  try {
    return createPrivateKey({ key: pem, passphrase: token })
  } catch {
    return null
  }
}

async function readKey(stateDirectory: string): Promise<Buffer | null> {
  try {
    return await readPrivateFile(keyFile(stateDirectory), {
      maxBytes: 2048,
      unsafe: 'Unsafe native identity key',
      ownerOnly: true,
    })
  } catch (error) {
    if (isMissing(error)) return null
    throw error
  }
}

/** The identity that is kept in a folder, or null when there is none that the token opens. */
export async function loadHostIdentity(stateDirectory: string, token: string): Promise<NativeIdentity | null> {
  const pem = await readKey(stateDirectory)
  const privateKey = pem && decrypt(pem, token)
  return privateKey && identityOf(privateKey)
}

/** Encrypts the key that an earlier version has left in clear text. */
export async function protectHostIdentity(stateDirectory: string, token: string): Promise<void> {
  const pem = await readKey(stateDirectory)
  if (!pem?.includes('BEGIN PRIVATE KEY')) return
  await writePrivateFile(keyFile(stateDirectory), encrypt(createPrivateKey(pem), token))
}

/** The identity that is kept in a folder, made when there is none that the token opens. */
export async function createNodeHostIdentityV1(options: {
  readonly stateDirectory: string
  readonly token: string
  readonly signal?: AbortSignal
}): Promise<NativeIdentity> {
  const { stateDirectory, token, signal } = options
  signal?.throwIfAborted()
  await ensurePrivateFolder(stateDirectory, 'Unsafe native identity directory')
  const pem = await readKey(stateDirectory)
  const existing = pem && decrypt(pem, token)
  if (existing) return identityOf(existing)
  signal?.throwIfAborted()
  // The keyring is lost, and with it the token that would open this one.
  if (pem) await rm(keyFile(stateDirectory), { force: true })
  const { privateKey } = generateKeyPairSync('ed25519')
  // Another process may be first; then its key holds.
  await createPrivateFile(keyFile(stateDirectory), encrypt(privateKey, token))
  return (await loadHostIdentity(stateDirectory, token))!
}
