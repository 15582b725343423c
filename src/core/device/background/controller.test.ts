import { expect, test } from 'vitest'
import { readBackgroundDigest } from '#machine/device/background-consent.ts'
import { createDeviceProfile } from '#machine/device/profile.ts'
import type { ProtectedStorage } from '../../setup/protected-storage.ts'
import { makeTemporaryFolder } from '../../testing/temporary-folder.ts'
import type { DeviceOwnerRecord } from '../records/owner-store.ts'
import { createBackgroundStartupController } from './controller.ts'

const protection: ProtectedStorage = {
  isAvailable: async () => true,
  encrypt: async (text) => Buffer.from(text),
  decrypt: async (data) => Buffer.from(data).toString(),
}

async function setUp() {
  const apiOrigin = 'https://quillmar.example'
  const profile = createDeviceProfile({ appData: await makeTemporaryFolder(), channel: 'dev', apiOrigin })
  const [deviceId, nativeDeviceId, pairingGeneration] = ['device_registration_1', 'a'.repeat(64), 1] as const
  const organizationId = 'org_tern'
  const pairing = { device_id: deviceId, native_device_id: nativeDeviceId, pairing_generation: pairingGeneration }
  const owner: DeviceOwnerRecord = {
    version: 1,
    scope: profile.scope,
    userId: 'usr_ada',
    target: { organizationId, connection: { version: 2, transport: 'https-control-v1', ...pairing } },
    binding: { organizationId, deviceId, nativeDeviceId, pairingGeneration, environment: 'demo', channel: 'dev' },
  }
  const world = { owner: owner as DeviceOwnerRecord | null, agrees: true, runs: false, install: '', remove: '' }
  const change = async (failure: string, runs: boolean) => {
    if (failure) throw new Error(failure)
    world.runs = runs
  }
  const startup = {
    installed: async () => world.runs,
    running: async () => world.runs,
    install: () => change(world.install, true),
    remove: () => change(world.remove, false),
  }
  const controller = createBackgroundStartupController({
    profile,
    protection,
    owned: () => world.owner,
    installation: async () => ({ startup, unavailable: 'Not here', remove: startup.remove }),
    prepareEnable: async () => undefined,
    running: async () => world.runs,
    confirm: async () => world.agrees,
    changed: () => undefined,
    track: async () => undefined,
  })
  const isWanted = async () => (await readBackgroundDigest(profile)) !== null
  return { world, controller, isWanted }
}

test('a start at login that fails leaves nothing behind, and says so when something stays', async () => {
  const { world, controller, isWanted } = await setUp()
  world.agrees = false
  expect(await controller.set(true)).toMatchObject({ enabled: false })
  world.agrees = true
  world.install = 'The desktop refused'
  await expect(controller.set(true)).rejects.toThrow('The desktop refused')
  expect(await isWanted()).toBe(false)
  world.remove = 'Neither'
  await expect(controller.set(true)).rejects.toThrow('its startup job could not be removed')
})

test('an update ends the background work and brings it back; a sign-out ends it for good', async () => {
  const { world, controller, isWanted } = await setUp()
  const enabling = controller.set(true)
  await expect(controller.set(false)).rejects.toThrow('already changing')
  expect(await enabling).toMatchObject({ enabled: true, pending: false })
  await controller.pauseForUpdate()
  await controller.reconcile()
  expect([world.runs, await isWanted()]).toEqual([false, true])
  controller.unpauseAfterUpdate()
  await controller.reconcile()
  expect(world.runs).toBe(true)

  world.owner = { ...world.owner!, userId: 'usr_ines' }
  await expect(controller.status()).rejects.toThrow('belongs to a different computer owner')
  await controller.disableForSignOut()
  expect([world.runs, await isWanted()]).toEqual([false, false])
})
