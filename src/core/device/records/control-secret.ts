import { randomBytes } from 'node:crypto'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { isDigest } from '#machine/digest.ts'
import { openOperationJournal } from '#machine/device/journal.ts'
import type { DeviceProfile } from '#machine/device/profile.ts'
import { readStoredFile, type StoredFileTexts } from '#machine/device/stored-file.ts'
import { createPrivateFile, ensurePrivateFolder } from '#machine/private-files.ts'
import { isObject } from '#shared/checks.ts'
import { parseJson } from '#shared/readers.ts'
import type { ProtectedStorage } from '../../setup/protected-storage.ts'
import { abortable } from '#shared/abortable.ts'

const texts: StoredFileTexts = {
  unsafeFolder: 'Unsafe device control directory',
  unsafeFile: 'Unsafe device control credential',
  changed: 'Device control credential changed',
}

/** The token with which every process of ours proves itself to the device service. Made once for each profile. */
export interface ControlSecretStore {
  /** Null when none was ever made. */
  loadExisting(): Promise<string | null>
  loadOrCreate(): Promise<string>
}

export function openControlSecretStore(
  profile: DeviceProfile,
  protection: ProtectedStorage,
  signal?: AbortSignal,
): ControlSecretStore {
  const { scope, dataDirectory } = profile
  const path = join(dataDirectory, 'control-secret.bin')

  async function assertAvailable(): Promise<void> {
    const isAvailable = await abortable(signal, () => protection.isAvailable())
    if (!isAvailable) throw new Error('Protected credential storage is unavailable')
  }

  /**
   * The key that it was encrypted with is lost, and the token with it. Only a service that still runs would need it; its
   * lock tells.
   */
  async function forgetLost(): Promise<null> {
    const journal = await openOperationJournal(join(dataDirectory, 'operations.sqlite'))
    try {
      await rm(path, { force: true })
      return null
    } finally {
      journal.close()
    }
  }

  async function loadExisting(): Promise<string | null> {
    const stored = await readStoredFile(path, texts)
    if (!stored) return null
    await assertAvailable()
    const text = await abortable(signal, () => protection.decrypt(stored.content)).catch(() => null)
    signal?.throwIfAborted()
    if (text === null) return forgetLost()
    const record = parseJson(text)
    await stored.assertSame()
    if (!isObject(record) || record.version !== 1 || record.scope !== scope || !isDigest(record.token)) {
      throw new Error('Invalid saved device control credential')
    }
    return record.token
  }

  async function create(): Promise<void> {
    await assertAvailable()
    signal?.throwIfAborted()
    await ensurePrivateFolder(dataDirectory, texts.unsafeFolder)
    signal?.throwIfAborted()
    const record = JSON.stringify({ version: 1, scope, token: randomBytes(32).toString('hex') })
    const content = await abortable(signal, () => protection.encrypt(record))
    // Another process may be first; then its token holds.
    await createPrivateFile(path, content)
  }

  return {
    loadExisting,
    async loadOrCreate() {
      const existing = await loadExisting()
      if (existing !== null) return existing
      await create()
      return (await loadExisting())!
    },
  }
}
