import { describe, expect, test } from 'vitest'
import type { SecretStore } from '#platform/contract.ts'
import { createProtectedStorage } from './protected-storage.ts'
import { chooseRole } from './roles.ts'
import { chooseSecretStoreBackend } from './secret-store-backend.ts'
import { serviceOriginFrom } from './service-origin.ts'

test.each([
  [{}, 'gnome-libsecret'],
  [{ XDG_CURRENT_DESKTOP: 'Distribution:GNOME' }, 'gnome-libsecret'],
  [{ XDG_CURRENT_DESKTOP: 'KDE' }, undefined],
  [{ XDG_CURRENT_DESKTOP: 'kde', KDE_SESSION_VERSION: '5' }, 'kwallet5'],
  [{ KDE_FULL_SESSION: 'true', KDE_SESSION_VERSION: '6' }, 'kwallet6'],
  [{ KDE_FULL_SESSION: 'true', KDE_SESSION_VERSION: 'toString' }, undefined],
])('secret store of %o', (environment, expected) => {
  const switches = new Map<string, string>()
  const commandLine = {
    hasSwitch: (name: string) => switches.has(name),
    appendSwitch: (name: string, value: string) => void switches.set(name, value),
  }
  chooseSecretStoreBackend(commandLine, 'darwin', environment)
  expect(switches.size).toBe(0)
  chooseSecretStoreBackend(commandLine, 'linux', environment)
  expect(switches.get('password-store')).toBe(expected)
  switches.set('password-store', 'basic')
  chooseSecretStoreBackend(commandLine, 'linux', environment)
  expect(switches.get('password-store')).toBe('basic')
})

test.each([
  [undefined, 'https://app.quillmar.example'],
  ['https://service.example/some/path', 'https://service.example'],
  ['http://127.0.0.1:4100', 'http://127.0.0.1:4100'],
  ['http://[::1]:4100/', 'http://[::1]:4100'],
  ['http://192.168.0.2:4100', null],
  ['ftp://localhost', null],
])('service origin %s', (value, expected) => {
  const read = () => serviceOriginFrom({ QUILLMAR_DESKTOP_ORIGIN: value })
  if (expected) expect(read()).toBe(expected)
  else expect(read).toThrow('Quillmar requires HTTPS or a local development server')
})

test.each([
  [['--squirrel-uninstall'], 'device-uninstall'],
  [['--quiet', '--squirrel-uninstall'], 'application'],
  [['--device-background', '--device-uninstall'], 'device-uninstall'],
  [['--device-background', '--local-agent-background'], 'local-agent-background'],
  [['--device-background'], 'device-background'],
  [['quillmar://agents/org_a/agent_b'], 'application'],
])('role of %o', (args, role) => {
  expect(chooseRole(args, 'win32')).toBe(role)
})

describe('protected storage', () => {
  function storeWith(backend: string): SecretStore {
    return {
      open: async () => undefined,
      isEncryptionAvailable: () => true,
      selectedBackend: () => backend,
      isAsyncEncryptionAvailable: async () => true,
      encrypt: (text) => Buffer.from(`v11${text}`),
      decrypt: (data) => Buffer.from(data).toString().slice(3),
      encryptAsync: async (text) => Buffer.from(text),
      decryptAsync: () => Promise.reject(new Error('Not of this store')),
    }
  }

  test('falls back to the synchronous store for its own data only', async () => {
    const storage = createProtectedStorage(storeWith('gnome-libsecret'), 'linux')
    expect(await storage.decrypt(await storage.encrypt('secret'))).toBe('secret')
    await expect(storage.decrypt(Buffer.from('v10secret'))).rejects.toThrow('Not of this store')
  })

  test('never uses a store without protection', async () => {
    const storage = createProtectedStorage(storeWith('basic_text'), 'linux')
    expect(await storage.isAvailable()).toBe(false)
    await expect(storage.encrypt('secret')).rejects.toThrow('Protected credential storage is unavailable')
    await expect(storage.decrypt(Buffer.from('v11secret'))).rejects.toThrow('Not of this store')
  })
})
