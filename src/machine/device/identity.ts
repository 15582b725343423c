import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { isObject } from '#shared/checks.ts'
import { parseJson } from '#shared/readers.ts'
import { digestOf, isDigest } from '../digest.ts'
import { createPrivateFile, ensurePrivateFolder, examineFolder, isMissing, readPrivateFile } from '../private-files.ts'
import { hasExactly, isOrganizationId, isUserId } from './binding.ts'
import { loadHostIdentity, type NativeIdentity, protectHostIdentity } from './host-identity.ts'
import { ensureProfileInventory } from './inventory.ts'
import type { DeviceProfile } from './profile.ts'

/** Says to which account an identity of this computer belongs. */
export interface NativeIdentityRecord {
  readonly version: 1
  readonly organizationId: string
  readonly nativeDeviceId: string
  /** The digest of the account, which also names the folder of its key. */
  readonly scope: string
}

const unsafeFolder = 'Unsafe native identity directory'

const accountDigest = (userId: string, organizationId: string) => digestOf(JSON.stringify([userId, organizationId]))

const placesOf = ({ dataDirectory }: DeviceProfile) => {
  const identities = join(dataDirectory, 'native-identities')
  return {
    identities,
    /** Where the one identity of all accounts lay before each had its own. */
    shared: join(dataDirectory, 'native'),
    recordOf: (nativeDeviceId: string) => join(identities, `${nativeDeviceId}.json`),
  }
}

async function hasFolder(path: string): Promise<boolean> {
  try {
    await examineFolder(path, unsafeFolder)
    return true
  } catch (error) {
    if (isMissing(error)) return false
    throw error
  }
}

/** Null when there is none. */
export async function readNativeIdentityRecord(
  profile: DeviceProfile,
  nativeDeviceId: string,
): Promise<NativeIdentityRecord | null> {
  if (!isDigest(nativeDeviceId)) throw new Error('Invalid native device identity')
  const { identities, recordOf } = placesOf(profile)
  if (!(await hasFolder(profile.dataDirectory)) || !(await hasFolder(identities))) return null
  let content: Buffer
  try {
    content = await readPrivateFile(recordOf(nativeDeviceId), {
      maxBytes: 2048,
      unsafe: 'Unsafe native identity record',
    })
  } catch (error) {
    if (isMissing(error)) return null
    throw error
  }
  const record = parseJson(content.toString())
  const isValid =
    isObject(record) &&
    hasExactly(record, ['version', 'organizationId', 'nativeDeviceId', 'scope']) &&
    record.version === 1 &&
    isOrganizationId(record.organizationId) &&
    record.nativeDeviceId === nativeDeviceId &&
    isDigest(record.scope)
  if (!isValid) throw new Error('Invalid native identity record')
  return record as unknown as NativeIdentityRecord
}

export interface IdentityOptions {
  readonly profile: DeviceProfile
  readonly userId: string
  readonly organizationId: string
  /** Throws once the caller has been overtaken. */
  assertCurrent(): void
  /** Gives the identity of a folder, made when there is none. */
  create(stateDirectory: string): Promise<NativeIdentity>
  /** Whether the cloud knows the identity. */
  registered(identity: NativeIdentity): Promise<boolean>
}

/** The identity of this computer for one account. */
export async function loadNativeIdentity(options: IdentityOptions): Promise<NativeIdentity> {
  const { profile, userId, organizationId, assertCurrent } = options
  if (!isUserId(userId) || !isOrganizationId(organizationId)) {
    throw new Error('A signed-in account and organization are required')
  }
  const current = async <T>(step: Promise<T>): Promise<T> => {
    const result = await step
    assertCurrent()
    return result
  }
  assertCurrent()
  const { identities, shared, recordOf } = placesOf(profile)
  if (await current(hasFolder(shared))) {
    const identity = await current(options.create(shared))
    if (await current(options.registered(identity))) return identity
  }
  const scope = accountDigest(userId, organizationId)
  await current(ensureProfileInventory(profile))
  const folder = join(identities, scope)
  for (const path of [identities, folder]) await current(ensurePrivateFolder(path, unsafeFolder))
  const identity = await current(options.create(folder))
  const { deviceId } = identity
  if (!isDigest(deviceId)) throw new Error('Invalid native device identity')
  const record: NativeIdentityRecord = { version: 1, organizationId, nativeDeviceId: deviceId, scope }
  await current(createPrivateFile(recordOf(deviceId), JSON.stringify(record)))
  const stored = await current(readNativeIdentityRecord(profile, deviceId))
  if (stored?.organizationId !== organizationId || stored.scope !== scope) {
    throw new Error('Native identity scope changed')
  }
  return identity
}

/** The identity behind a registration, as the device service needs it. Null when this computer does not hold its key. */
export async function findNativeIdentity(
  profile: DeviceProfile,
  nativeDeviceId: string,
  token: string,
): Promise<NativeIdentity | null> {
  const { identities, shared } = placesOf(profile)
  const record = await readNativeIdentityRecord(profile, nativeDeviceId)
  const identity = await loadHostIdentity(record ? join(identities, record.scope) : shared, token)
  return identity?.deviceId === nativeDeviceId ? identity : null
}

/**
 * Encrypts the keys that an earlier version has left in clear text. Only for the one device service of the profile: one of
 * that version, which may go on running after an upgrade, could not read them any more.
 */
export async function protectNativeIdentities(profile: DeviceProfile, token: string): Promise<void> {
  const { identities, shared } = placesOf(profile)
  const names = await readdir(identities).catch(() => [])
  const folders = [shared, ...names.filter(isDigest).map((name) => join(identities, name))]
  await Promise.all(folders.map((folder) => protectHostIdentity(folder, token)))
}
