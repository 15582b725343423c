import { mkdir, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeTemporaryFolder } from '../testing/temporary-folder.ts'
import { invocationHash, validateDeviceBinding } from './binding.ts'
import { ensureProfileInventory, listChannelProfiles } from './inventory.ts'
import { createDeviceProfile, validateDeviceOrigin } from './profile.ts'

test('every process finds the same place from the same three values', () => {
  const place = { appData: '/home/ada/.config/Quillmar/', channel: 'dev', apiOrigin: 'http://localhost:80/' } as const
  const scope = '632f75c0a14e133796fffc69e95e6ea784162b9482f0386945de57ef221f19e5'
  expect(createDeviceProfile(place)).toMatchObject({ appData: '/home/ada/.config/Quillmar', scope })
  const other = createDeviceProfile({ ...place, apiOrigin: 'http://localhost:81' })
  expect(other.endpoint).toBe(`/tmp/quillmar-device-${other.scope.slice(0, 24)}/control.sock`)
  const windows = createDeviceProfile({ ...place, appData: 'C:\\Users\\Ada\\' }, 'win32')
  expect(windows.endpoint).toBe(`\\\\.\\pipe\\quillmar-device-${windows.scope}`)
})

test('a computer belongs only to a service that it reaches safely', () => {
  expect(validateDeviceOrigin('https://Quillmar.example/', 'release')).toBe('https://quillmar.example')
  const refused = [
    ['http://localhost:3000', 'alpha'],
    ['http://10.0.0.1', 'dev'],
    ['https://ada@quillmar.example', 'dev'],
    ['https://quillmar.example/api', 'dev'],
    ['https://quillmar.example/?a', 'dev'],
    ['file:///tmp', 'dev'],
  ] as const
  for (const [origin, channel] of refused) {
    expect(() => validateDeviceOrigin(origin, channel), origin).toThrow('Use an HTTPS backend origin')
  }
})

test('the profiles of a channel are found again, beside what only looks like one', async () => {
  const appData = await makeTemporaryFolder()
  const profiles = ['https://one.example', 'https://two.example'].map((apiOrigin) =>
    createDeviceProfile({ appData, channel: 'dev', apiOrigin }),
  )
  for (const profile of [...profiles, ...profiles]) await ensureProfileInventory(profile)
  const channel = join(appData, 'Quillmar Devices', 'dev')
  const empty = join(channel, 'a'.repeat(24))
  await mkdir(empty)
  await mkdir(join(channel, 'runtimes'))
  await writeFile(join(channel, 'b'.repeat(24)), '')
  await symlink(profiles[0]!.dataDirectory, join(channel, 'c'.repeat(24)))
  const listing = await listChannelProfiles(appData, 'dev')
  expect(listing).toMatchObject({ unknown: 3, unindexed: [empty] })
  expect(new Set(listing.profiles)).toEqual(new Set(profiles))

  await writeFile(join(profiles[0]!.dataDirectory, 'profile.json'), JSON.stringify({ version: 1 }))
  await expect(ensureProfileInventory(profiles[0]!)).rejects.toThrow('Invalid device profile inventory')
})

test('a binding and a command are taken to the byte', () => {
  const binding = {
    organizationId: 'org_tern',
    deviceId: 'device_registration_1',
    nativeDeviceId: 'a'.repeat(64),
    pairingGeneration: 1,
    environment: 'e'.repeat(200),
    channel: 'dev',
  }
  validateDeviceBinding(binding)
  for (const wrong of [{ more: 1 }, { pairingGeneration: 1.5 }, { environment: '€'.repeat(67) }, { channel: 'beta' }]) {
    expect(() => validateDeviceBinding({ ...binding, ...wrong })).toThrow('Invalid device invocation binding')
  }

  const command = { id: 'i', nodeId: 'a'.repeat(64), command: 'system.run' }
  const absent = { paramsJSON: null, idempotencyKey: null, sessionKey: null }
  expect(invocationHash({ ...command, ...absent })).toBe(invocationHash(command))
  const large = { ...command, paramsJSON: 'x'.repeat(65_537) }
  expect(() => invocationHash(large)).toThrow('Invalid native invocation')
  expect(invocationHash({ ...large, command: 'worker.launch.v1' })).toHaveLength(64)
  expect(() => invocationHash({ ...command, sessionKey: 'x'.repeat(520) })).toThrow('Invalid native invocation')
})
