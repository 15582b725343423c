import { mkdir, readdir, rm, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { expect, onTestFinished, test, vi } from 'vitest'
import { sendControlRequest } from '#machine/device/control-client.ts'
import { ensureProfileInventory } from '#machine/device/inventory.ts'
import { activeRemoval, readMaintenanceRecord } from '#machine/device/maintenance.ts'
import { createDeviceProfile, type DeviceProfile } from '#machine/device/profile.ts'
import { openNodeConnectionStore } from '#machine/device/target-store.ts'
import { isRunning } from '#machine/lock-holder.ts'
import type { ProtectedStorage } from '../../setup/protected-storage.ts'
import { makeTemporaryFolder } from '../../testing/temporary-folder.ts'
import { openControlSecretStore } from '../records/control-secret.ts'
import { openDeviceOwnerStore } from '../records/owner-store.ts'
import { ensureDeviceService } from '../service/start-service.ts'
import { removeChannelDevices } from './remove-channel.ts'

const protection: ProtectedStorage = {
  isAvailable: async () => true,
  encrypt: async (text) => Buffer.from(text).map((byte) => byte ^ 1),
  decrypt: async (data) => Buffer.from(data.map((byte) => byte ^ 1)).toString(),
}
const pairing = { device_id: 'device_registration_1', native_device_id: 'a'.repeat(64), pairing_generation: 1 }

/** This computer as it is after it was connected to a service, which it cannot reach now. */
async function connectTo(appData: string, apiOrigin: string): Promise<{ profile: DeviceProfile; token: string }> {
  const profile = createDeviceProfile({ appData, channel: 'dev', apiOrigin })
  onTestFinished(() => rm(profile.runtimeDirectory, { recursive: true, force: true }))
  await ensureProfileInventory(profile)
  const organizationId = 'org_tern'
  const target = {
    organizationId,
    connection: { version: 2, transport: 'https-control-v1', ...pairing },
  } as const
  const binding = {
    organizationId,
    deviceId: pairing.device_id,
    nativeDeviceId: pairing.native_device_id,
    pairingGeneration: 1,
    environment: 'demo',
    channel: 'dev',
  } as const
  const record = { version: 1, scope: profile.scope, userId: 'usr_ada', target, binding } as const
  const owners = openDeviceOwnerStore(profile, protection)
  for (const kind of ['owner', 'background'] as const) await owners.save(kind, record, () => undefined)
  await (await openNodeConnectionStore(profile)).save(target)
  await writeFile(join(profile.dataDirectory, 'local-permissions.json'), '{"damaged"')
  return { profile, token: await openControlSecretStore(profile, protection).loadOrCreate() }
}

async function startService(profile: DeviceProfile, token: string): Promise<number> {
  const entrypoint = fileURLToPath(new URL('../../../runtime/main.ts', import.meta.url))
  const signal = new AbortController().signal
  return (await ensureDeviceService({ ...profile, token, executable: process.execPath, entrypoint, signal })).pid
}

const remove = (appData: string, started: string[] = [], storage = protection) =>
  removeChannelDevices({
    appData,
    channel: 'dev',
    apiOrigin: 'http://127.0.0.1:9',
    protection: storage,
    async removeStartup({ apiOrigin }) {
      started.push(apiOrigin)
    },
  })

test('nothing of any service that this computer was connected to runs or connects again', async () => {
  const appData = await makeTemporaryFolder()
  expect(await remove(appData)).toMatchObject({ profiles: 0, complete: true })
  await rm(join(appData, 'Quillmar Devices'), { recursive: true })

  const { profile, token } = await connectTo(appData, 'http://127.0.0.1:9')
  const { profile: lost } = await connectTo(appData, 'http://localhost:3000')
  await rm(join(lost.dataDirectory, 'profile.json'))
  const pid = await startService(profile, token)
  expect((await sendControlRequest(profile, token, 'status')).ok).toBe(true)

  const started: string[] = []
  expect(await remove(appData, started)).toMatchObject({ profiles: 2, removed: 2, unknown: 0, complete: true })
  expect(started.toSorted()).toEqual([profile.apiOrigin, lost.apiOrigin].toSorted())
  expect(isRunning(pid)).toBe(false)
  expect(readMaintenanceRecord(profile)).toMatchObject({ state: 'removed' })
  for (const { dataDirectory } of [profile, lost]) {
    const kept = await readdir(dataDirectory)
    expect(kept).toEqual(expect.arrayContaining(['control-secret.bin', 'operations.sqlite', 'profile.json']))
    for (const gone of [
      'device-owner.bin',
      'background-state.bin',
      'connection-target.json',
      'local-permissions.json',
    ]) {
      expect(kept).not.toContain(gone)
    }
  }
})

test('a service is ended also while the keyring is locked', async () => {
  const appData = await makeTemporaryFolder()
  const { profile, token } = await connectTo(appData, 'http://127.0.0.1:9')
  const pid = await startService(profile, token)
  const locked = { ...protection, isAvailable: async () => false }
  expect(await remove(appData, [], locked)).toMatchObject({ removed: 1, complete: true })
  await vi.waitFor(() => expect(isRunning(pid)).toBe(false))
})

test('what cannot be removed for sure keeps this computer from being connected, until it can', async () => {
  const appData = await makeTemporaryFolder()
  const { profile } = await connectTo(appData, 'http://127.0.0.1:9')
  const permissions = join(profile.dataDirectory, 'local-permissions.json')
  await rm(permissions)
  await symlink('/etc/hostname', permissions)
  const foreign = join(profile.dataDirectory, '..', 'f'.repeat(24))
  await mkdir(foreign)
  expect(await remove(appData)).toMatchObject({ profiles: 1, removed: 0, unknown: 1, failed: [profile.scope] })
  expect(activeRemoval(profile)).toMatchObject({ state: 'removing' })
  await rm(permissions)
  await rm(foreign, { recursive: true })
  expect(await remove(appData)).toMatchObject({ removed: 1, complete: true })
})
