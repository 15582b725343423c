import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { readFile, rename, symlink } from 'node:fs/promises'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { expect, onTestFinished, test } from 'vitest'
import { readBackgroundDigest } from '#machine/device/background-consent.ts'
import { ensureProfileInventory } from '#machine/device/inventory.ts'
import { openOperationJournal } from '#machine/device/journal.ts'
import { reconcileDeviceRemoval } from '#machine/device/maintenance.ts'
import { createDeviceProfile, type DeviceProfile } from '#machine/device/profile.ts'
import type { ProtectedStorage } from '../../setup/protected-storage.ts'
import { makeTemporaryFolder } from '../../testing/temporary-folder.ts'
import { openControlSecretStore } from './control-secret.ts'
import { type DeviceOwnerRecord, openDeviceOwnerStore } from './owner-store.ts'

/** Turned around, a text is no longer what it was, which is all that counts here. */
const reversed = (text: string) => text.split('').toReversed().join('')
const protection: ProtectedStorage = {
  isAvailable: async () => true,
  encrypt: async (text) => Buffer.from(reversed(text)),
  decrypt: async (data) => reversed(Buffer.from(data).toString()),
}
const locked: ProtectedStorage = { ...protection, isAvailable: async () => false }
const unavailable = 'Protected credential storage is unavailable'

async function createProfile(): Promise<DeviceProfile> {
  const place = { appData: await makeTemporaryFolder(), channel: 'dev', apiOrigin: 'https://quillmar.example' } as const
  const profile = createDeviceProfile(place)
  await ensureProfileInventory(profile)
  return profile
}

function ownerOf({ scope }: DeviceProfile, userId = 'usr_ada'): DeviceOwnerRecord {
  const [deviceId, nativeDeviceId, pairingGeneration] = ['device_registration_1', 'a'.repeat(64), 1] as const
  const organizationId = 'org_tern'
  return {
    version: 1,
    scope,
    userId,
    target: {
      organizationId,
      connection: {
        version: 2,
        transport: 'https-control-v1',
        device_id: deviceId,
        native_device_id: nativeDeviceId,
        pairing_generation: pairingGeneration,
      },
    },
    binding: { organizationId, deviceId, nativeDeviceId, pairingGeneration, environment: 'demo', channel: 'dev' },
  }
}

const always = () => undefined

test('all who ask at once get the same token, and nobody gets one without the keyring', async () => {
  const profile = await createProfile()
  const store = openControlSecretStore(profile, protection)
  expect(await store.loadExisting()).toBe(null)
  await expect(openControlSecretStore(profile, locked).loadOrCreate()).rejects.toThrow(unavailable)
  const tokens = await Promise.all([1, 2, 3].map(() => openControlSecretStore(profile, protection).loadOrCreate()))
  expect(new Set(tokens)).toEqual(new Set([await store.loadExisting()]))
  await expect(openControlSecretStore(profile, locked).loadExisting()).rejects.toThrow(unavailable)

  const file = join(profile.dataDirectory, 'control-secret.bin')
  await rename(file, `${file}-elsewhere`)
  await symlink(`${file}-elsewhere`, file)
  await expect(store.loadOrCreate()).rejects.toThrow('Unsafe device control credential')
})

test('an owner is kept for its own profile, and removed only as it was seen', async () => {
  const profile = await createProfile()
  const owners = openDeviceOwnerStore(profile, protection)
  expect(await owners.load('owner')).toBe(null)
  const record = ownerOf(profile)
  const saved = await owners.save('background', record, always)
  expect(await owners.load('background')).toEqual(saved)
  expect(await readBackgroundDigest(profile)).toBe(saved.digest)

  const foreign = { ...record, binding: { ...record.binding, channel: 'alpha' } } as const
  await expect(owners.save('background', foreign, always)).rejects.toThrow('Saved device owner binding changed')
  const overtaken = () => {
    throw new Error('overtaken')
  }
  await expect(owners.save('background', record, overtaken)).rejects.toThrow('overtaken')
  await owners.save('background', ownerOf(profile, 'usr_ines'), always)
  expect(await owners.clear('background', saved.digest)).toBe(false)
  expect(await owners.clear('background')).toBe(true)
  expect(await readBackgroundDigest(profile)).toBe(null)
})

test('while another process removes the devices nobody becomes an owner', async () => {
  const profile = await createProfile()
  const owners = openDeviceOwnerStore(profile, protection)
  await owners.save('owner', ownerOf(profile), always)
  const file = join(profile.dataDirectory, 'device-owner.bin')
  const before = await readFile(file)

  const maintenance = fileURLToPath(new URL('../../../machine/device/maintenance.ts', import.meta.url))
  const script = `
    const { beginDeviceRemoval } = await import(${JSON.stringify(maintenance)})
    const removal = await beginDeviceRemoval(${JSON.stringify(profile)})
    console.log('begun')
    process.stdin.once('data', async () => { await removal.complete(); removal.close(); process.exit() })
  `
  const remover = spawn(process.execPath, ['--input-type=module', '-e', script], { stdio: ['pipe', 'pipe', 'inherit'] })
  onTestFinished(() => void remover.kill('SIGKILL'))
  let overtake = async () => {
    overtake = async () => undefined
    await once(remover.stdout, 'data')
  }
  const slow: ProtectedStorage = {
    ...protection,
    async encrypt(text) {
      await overtake()
      return protection.encrypt(text)
    },
  }
  const late = openDeviceOwnerStore(profile, slow).save('owner', ownerOf(profile, 'usr_ines'), always)
  await expect(late).rejects.toThrow('The device service was removed')
  await expect(reconcileDeviceRemoval(profile, async () => true)).rejects.toThrow('still in progress')
  expect(await readFile(file)).toEqual(before)

  remover.stdin.write('end')
  await once(remover, 'exit')
  await expect(owners.save('owner', ownerOf(profile), always)).rejects.toThrow('The device service was removed')
  expect(await reconcileDeviceRemoval(profile, async () => true)).toBe(true)
  await owners.save('owner', ownerOf(profile, 'usr_ines'), always)
  expect((await owners.load('owner'))?.record.userId).toBe('usr_ines')
})

test('with a lost keyring this computer can be connected anew, unless a service still runs', async () => {
  const profile = await createProfile()
  const lostKey: ProtectedStorage = { ...protection, decrypt: () => Promise.reject(new Error('Another key')) }
  const before = await openControlSecretStore(profile, protection).loadOrCreate()
  await openDeviceOwnerStore(profile, protection).save('owner', ownerOf(profile), always)
  const journal = await openOperationJournal(join(profile.dataDirectory, 'operations.sqlite'))
  await expect(openControlSecretStore(profile, lostKey).loadExisting()).rejects.toThrow('locked')
  journal.close()
  expect(await openControlSecretStore(profile, lostKey).loadExisting()).toBe(null)
  expect(await openDeviceOwnerStore(profile, lostKey).load('owner')).toBe(null)
  expect(await openControlSecretStore(profile, protection).loadOrCreate()).not.toBe(before)
})
