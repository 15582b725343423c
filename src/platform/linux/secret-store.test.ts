import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import { createSecretStore } from './secret-store.ts'
import { whenKeyringIsServed } from './testing/keyring-served.ts'
import { type PrivateBus, startPrivateBus } from './testing/private-bus.ts'

let dataFolder: string
let bus: PrivateBus | null = null

beforeAll(() => {
  dataFolder = mkdtempSync(join(tmpdir(), 'quillmar-keyring-'))
})
afterEach(async () => {
  vi.unstubAllEnvs()
  await bus?.stop()
  bus = null
})
afterAll(() => rmSync(dataFolder, { recursive: true, force: true }))

async function openStore(name: string, backend?: string) {
  const store = createSecretStore({ applicationName: () => name, wantedBackend: () => backend })
  await store.open()
  return store
}

test('what one start encrypts, only the same application reads at the next, from another bus', async () => {
  const text = 'token \ud83d\udd11'
  bus = await startPrivateBus(dataFolder)
  await bus.startKeyring()
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', bus.address)
  const first = await openStore('Quillmar Test', 'gnome-libsecret')
  expect([first.isEncryptionAvailable(), first.selectedBackend()]).toEqual([true, 'gnome_libsecret'])
  const data = first.encrypt(text)
  expect(Buffer.from(data).toString('latin1')).toMatch(/^v11/)
  expect(Buffer.from(data).includes('token')).toBe(false)

  await bus.stop()
  bus = await startPrivateBus(dataFolder)
  await bus.startKeyring()
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', bus.address)
  expect((await openStore('Quillmar Test')).decrypt(data)).toBe(text)
  const other = await openStore('Another')
  expect(() => other.decrypt(data)).toThrow()
  data[data.length - 1]! ^= 1
  const again = await openStore('Quillmar Test')
  await expect(again.decryptAsync(data)).rejects.toThrow()
})

test('a keyring that is busy for a while is waited for', async () => {
  bus = await startPrivateBus()
  await bus.startKeyring()
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', bus.address)
  const { processId } = await whenKeyringIsServed(bus.address)
  process.kill(processId, 'SIGSTOP')
  setTimeout(() => process.kill(processId, 'SIGCONT'), 3500)
  expect((await openStore('Quillmar Test', 'kwallet6')).selectedBackend()).toBe('gnome_libsecret')
}, 15_000)

test('without a keyring there is no protection, and nothing is encrypted', async () => {
  bus = await startPrivateBus()
  for (const address of [bus.address, 'unix:path=/nowhere']) {
    vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', address)
    const store = await openStore('Quillmar Test')
    expect([store.isEncryptionAvailable(), store.selectedBackend()]).toEqual([false, 'basic_text'])
    expect(() => store.encrypt('text')).toThrow('This machine keeps no secrets')
  }
})
