import { resolve } from 'node:path'
import { createClient, defineInterface } from 'dbus-native'
import { expect, onTestFinished, test, vi } from 'vitest'
import { menuSeparator } from '../contract.ts'
import { connectSessionBus } from './bus.ts'
import { startPrivateBus } from './testing/private-bus.ts'
import { tray } from './tray.ts'

/** What a panel does with icons, up to the drawing. */
async function startPanel(busAddress: string) {
  const registered: string[] = []
  const watcher = defineInterface({
    name: 'org.kde.StatusNotifierWatcher',
    methods: {
      RegisterStatusNotifierItem: { in: { service: 's' }, handler: ({ service }) => void registered.push(service) },
    },
  })
  const client = createClient({ busAddress })
  await client.export('/StatusNotifierWatcher', watcher)
  await client.ownName('org.kde.StatusNotifierWatcher', 4)
  return { registered, stop: () => client.close() }
}

type Layout = readonly [number, Record<string, unknown>, readonly Layout[]]

test('an icon finds its way into every panel, and a click on an old menu does nothing else', async () => {
  const bus = await startPrivateBus()
  onTestFinished(bus.stop)
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', bus.address)
  onTestFinished(() => void vi.unstubAllEnvs())
  const done: string[] = []
  const picture = resolve(import.meta.dirname, '../../../resources/tray/quillmar-dev.png')
  const icon = await tray.open({ title: 'Quillmar', picture, clicked: () => done.push('clicked') })
  onTestFinished(icon.remove)
  const doing = (label: string) => ({ label, run: () => void done.push(label) })
  icon.show({ tooltip: 'All is well', menu: [doing('Open'), { label: 'agent_1' }, doing('Stop'), menuSeparator] })

  const first = await startPanel(bus.address)
  await vi.waitFor(() => expect(first.registered).toHaveLength(1))
  await first.stop()
  const panel = await startPanel(bus.address)
  await vi.waitFor(() => expect(panel.registered).toEqual(first.registered))
  onTestFinished(() => panel.stop())

  const client = await connectSessionBus()
  onTestFinished(client.close)
  const item = { service: panel.registered[0]!, path: '/StatusNotifierItem', interface: 'org.kde.StatusNotifierItem' }
  const read = (name: string) =>
    client.call({ ...item, interface: 'org.freedesktop.DBus.Properties' }, 'Get', 'ss', [item.interface, name])
  expect(await read('ToolTip')).toEqual(['', [], 'All is well', ''])
  const [[width, height, pixels]] = (await read('IconPixmap')) as [[number, number, Buffer]]
  expect([width, height, pixels.length]).toEqual([44, 44, 44 * 44 * 4])
  await client.call(item, 'Activate', 'ii', [0, 0])

  const menu = { ...item, path: '/MenuBar', interface: 'com.canonical.dbusmenu' }
  const readMenu = async () => {
    const [, [, , lines]] = await client.call<[number, Layout]>(menu, 'GetLayout', 'iias', [0, -1, []])
    return lines
  }
  const choose = (id: number) => client.call(menu, 'Event', 'isvu', [id, 'clicked', ['s', ''], 0])
  const lines = await readMenu()
  expect(lines.map(([, properties]) => properties)).toEqual([
    { label: 'Open', enabled: true },
    { label: 'agent__1', enabled: false },
    { label: 'Stop', enabled: true },
    { type: 'separator' },
  ])
  icon.show({ tooltip: 'All is well', menu: [doing('Open'), doing('End everything')] })
  for (const [id] of lines) await choose(id)
  expect(done).toEqual(['clicked', 'Open'])
})
