import { createClient, defineInterface, type MessageBus } from 'dbus-native'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { dialogs } from './dialogs.ts'
import { createPower } from './power.ts'
import { type PrivateBus, startPrivateBus } from './testing/private-bus.ts'

let bus: PrivateBus
let client: MessageBus

beforeAll(async () => {
  bus = await startPrivateBus()
  client = createClient({ busAddress: bus.address })
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', bus.address)
  vi.stubEnv('DBUS_SYSTEM_BUS_ADDRESS', bus.address)
})
afterAll(async () => {
  client.connection.stream.destroy()
  await bus.stop()
  vi.unstubAllEnvs()
})

test('the desktop asks for a folder or a place to save, and a cancelled question gives null', async () => {
  vi.stubEnv('PATH', '/nowhere')
  await expect(dialogs.chooseFolder({ title: 'Folder' })).rejects.toThrow('No file dialog can be shown here')

  const asked: unknown[] = []
  const answers: [number, string][] = [
    [0, 'file:///home/a%20b'],
    [0, 'file:///tmp/%C3%BC.json'],
    [2, ''],
    // Named under an older encoding.
    [0, 'file:///home/caf%E9'],
  ]
  const ask = (kind: string) => ({
    in: { parent: 's', title: 's', options: 'a{sv}' },
    out: { handle: 'o' },
    handler: ({ title, options }: { title: string; options: Record<string, unknown> }, { sender }: any) => {
      const { handle_token: token, ...rest } = options
      asked.push([kind, title, rest])
      const path = `/org/freedesktop/portal/desktop/request/${sender.slice(1).replaceAll('.', '_')}/${String(token)}`
      const [code, address] = answers.shift()!
      const results = address ? { uris: { type: 'as', value: [address] } } : {}
      client.sendSignal(path, 'org.freedesktop.portal.Request', 'Response', 'ua{sv}', [
        code,
        Object.entries(results).map(([name, { type, value }]) => [name, [type, value]]),
      ])
      return path
    },
  })
  const chooser = defineInterface({
    name: 'org.freedesktop.portal.FileChooser',
    methods: { OpenFile: ask('open'), SaveFile: ask('save') },
  })
  await client.export('/org/freedesktop/portal/desktop', chooser)
  await client.ownName('org.freedesktop.portal.Desktop', 4)
  expect(await dialogs.chooseFolder({ title: 'Folder' })).toBe('/home/a b')
  expect(await dialogs.chooseSavePath({ title: 'Save', defaultName: 'ü.json' })).toBe('/tmp/ü.json')
  expect(await dialogs.chooseFolder({ title: 'Folder' })).toBeNull()
  await expect(dialogs.chooseFiles({ title: 'File' })).rejects.toThrow('Rename it')
  expect(asked).toEqual([
    ['open', 'Folder', { directory: true }],
    ['save', 'Save', { current_name: 'ü.json' }],
    ['open', 'Folder', { directory: true }],
    ['open', 'File', {}],
  ])
})

test('only waking up counts as a resume', async () => {
  const manager = defineInterface({
    name: 'org.freedesktop.login1.Manager',
    signals: { PrepareForSleep: { args: { isStarting: 'b' } } },
  })
  await client.export('/org/freedesktop/login1', manager)
  await client.ownName('org.freedesktop.login1', 4)
  let resumed = 0
  createPower().onResume(() => resumed++)
  await vi.waitFor(() => {
    manager.emit.PrepareForSleep!(true)
    expect(resumed).toBe(0)
    manager.emit.PrepareForSleep!(false)
    return new Promise<void>((resolve, reject) =>
      setTimeout(() => (resumed > 0 ? resolve() : reject(new Error('No resume'))), 20),
    )
  })
  expect(resumed).toBe(1)
})
