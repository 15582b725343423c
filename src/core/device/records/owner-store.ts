import { chmod, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { digestOf } from '#machine/digest.ts'
import { backgroundConsentFile } from '#machine/device/background-consent.ts'
import { type DeviceBinding, hasExactly, isUserId, validateDeviceBinding } from '#machine/device/binding.ts'
import { ensureProfileInventory } from '#machine/device/inventory.ts'
import { assertChannelGeneration, channelGeneration, withCustody } from '#machine/device/maintenance.ts'
import type { DeviceProfile } from '#machine/device/profile.ts'
import { longestRecord, readStoredFile, type StoredFileTexts } from '#machine/device/stored-file.ts'
import { type DeviceConnectionTarget, normalizeConnectionTarget, validateSavedTarget } from '#machine/device/target.ts'
import { ensurePrivateFolder, prepareReplacement } from '#machine/private-files.ts'
import { isObject } from '#shared/checks.ts'
import { parseJson } from '#shared/readers.ts'
import { createSerialQueue } from '#shared/serial-queue.ts'
import type { ProtectedStorage } from '../../setup/protected-storage.ts'
import { abortable } from '#shared/abortable.ts'

/** Who connected this computer, and as which registration. */
export interface DeviceOwnerRecord {
  readonly version: 1
  readonly scope: string
  readonly userId: string
  readonly target: DeviceConnectionTarget
  readonly binding: DeviceBinding
}

/** `background` is the same record, kept as the person's consent to work without the window. */
export type OwnerRecordKind = 'owner' | 'background'

const fileNames: Readonly<Record<OwnerRecordKind, string>> = {
  owner: 'device-owner.bin',
  background: backgroundConsentFile,
}

const texts: StoredFileTexts = {
  unsafeFolder: 'Unsafe device owner directory',
  unsafeFile: 'Unsafe device owner storage',
  changed: 'Device owner storage changed',
}

const storageUnavailable = 'Protected credential storage is unavailable'

export function validateDeviceOwner(record: unknown, profile: DeviceProfile): asserts record is DeviceOwnerRecord {
  const isShaped =
    isObject(record) &&
    hasExactly(record, ['version', 'scope', 'userId', 'target', 'binding']) &&
    record.version === 1 &&
    record.scope === profile.scope &&
    isUserId(record.userId)
  if (!isShaped) throw new Error('Invalid saved device owner')
  const { target, binding } = record
  validateSavedTarget(target)
  validateDeviceBinding(binding)
  const { connection } = target
  const origin = connection.version === 2 ? connection.api_origin : undefined
  const isConsistent =
    JSON.stringify(target) === JSON.stringify(normalizeConnectionTarget(target)) &&
    binding.organizationId === target.organizationId &&
    binding.deviceId === connection.device_id &&
    binding.nativeDeviceId === connection.native_device_id &&
    binding.pairingGeneration === connection.pairing_generation &&
    binding.channel === profile.channel &&
    (origin === undefined || origin === profile.apiOrigin)
  if (!isConsistent) throw new Error('Saved device owner binding changed')
}

export interface StoredOwner {
  readonly record: DeviceOwnerRecord
  /** Of the stored bytes; names exactly this version of the file. */
  readonly digest: string
}

export interface DeviceOwnerStore {
  load(kind: OwnerRecordKind, signal?: AbortSignal): Promise<StoredOwner | null>
  /** Of the version that is stored, also when nobody can read it any more. */
  digest(kind: OwnerRecordKind): Promise<string | null>
  /** `assertCurrent` throws once the caller has been overtaken; nothing is written then. */
  save(
    kind: OwnerRecordKind,
    record: DeviceOwnerRecord,
    assertCurrent: () => void,
    signal?: AbortSignal,
  ): Promise<StoredOwner>
  /** With a digest only that version: false when it is not there. */
  clear(kind: OwnerRecordKind, digest?: string): Promise<boolean>
}

export function openDeviceOwnerStore(profile: DeviceProfile, protection: ProtectedStorage): DeviceOwnerStore {
  const writes = createSerialQueue()
  const pathOf = (kind: OwnerRecordKind) => join(profile.dataDirectory, fileNames[kind])

  async function assertAvailable(signal?: AbortSignal): Promise<void> {
    if (!(await abortable(signal, () => protection.isAvailable()))) throw new Error(storageUnavailable)
  }

  return {
    async load(kind, signal) {
      signal?.throwIfAborted()
      const stored = await readStoredFile(pathOf(kind), texts)
      if (!stored) return null
      await assertAvailable(signal)
      const text = await abortable(signal, () => protection.decrypt(stored.content)).catch(() => null)
      signal?.throwIfAborted()
      // Its key was lost with the system's keyring, so it says nothing to anybody any more.
      if (text === null) return null
      const record = parseJson(text)
      validateDeviceOwner(record, profile)
      await stored.assertSame()
      signal?.throwIfAborted()
      return { record, digest: digestOf(stored.content) }
    },
    async digest(kind) {
      const stored = await readStoredFile(pathOf(kind), texts)
      return stored && digestOf(stored.content)
    },
    async save(kind, given, assertCurrent, signal) {
      const record = structuredClone(given)
      validateDeviceOwner(record, profile)
      const generation = channelGeneration(profile)
      const stillCurrent = () => {
        signal?.throwIfAborted()
        assertCurrent()
        assertChannelGeneration(profile, generation)
      }
      return writes.run(async () => {
        stillCurrent()
        await ensureProfileInventory(profile)
        stillCurrent()
        await assertAvailable(signal)
        const content = await abortable(signal, () => protection.encrypt(JSON.stringify(record)))
        stillCurrent()
        if (content.length > longestRecord) throw new Error('Device owner storage is too large')
        await ensurePrivateFolder(profile.dataDirectory, texts.unsafeFolder)
        await chmod(profile.dataDirectory, 0o700)
        stillCurrent()
        await prepareReplacement(pathOf(kind), content, (replace) =>
          withCustody(profile, async () => {
            stillCurrent()
            replace()
            stillCurrent()
          }),
        )
        return { record, digest: digestOf(content) }
      })
    },
    clear: (kind, digest) =>
      writes.run(async () => {
        if (digest !== undefined) {
          const stored = await readStoredFile(pathOf(kind), texts)
          if (!stored || digestOf(stored.content) !== digest) return false
        }
        // Also one that nobody can read: a sign-out must not fail for it.
        await rm(pathOf(kind), { force: true })
        return true
      }),
  }
}
