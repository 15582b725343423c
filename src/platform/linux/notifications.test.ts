import { createClient, defineInterface, type MessageBus } from 'dbus-native'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { createNotifier } from './notifications.ts'
import { type PrivateBus, startPrivateBus } from './testing/private-bus.ts'

let bus: PrivateBus
let client: MessageBus
const received: { title: string; body: string; hints: object }[] = []
const name = 'org.freedesktop.Notifications'

const server = defineInterface({
  name,
  methods: {
    GetCapabilities: { out: { capabilities: 'as' }, handler: () => ['body-markup'] },
    Notify: {
      in: { app: 's', replaces: 'u', icon: 's', title: 's', body: 's', actions: 'as', hints: 'a{sv}', timeout: 'i' },
      out: { id: 'u' },
      handler: (notification) => received.push(notification),
    },
    CloseNotification: {
      in: { id: 'u' },
      handler: ({ id }) => server.emit.NotificationClosed!(id, 3),
    },
  },
  signals: {
    ActionInvoked: { args: { id: 'u', action: 's' } },
    NotificationClosed: { args: { id: 'u', reason: 'u' } },
  },
})

beforeAll(async () => {
  bus = await startPrivateBus()
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', bus.address)
})
afterAll(async () => {
  client.connection.stream.destroy()
  await bus.stop()
  vi.unstubAllEnvs()
})

test('notifications are shown, clicked and closed once a server is there', async () => {
  const notifier = createNotifier(() => 'Quillmar')
  await notifier.open()
  expect(notifier.isSupported()).toBe(false)

  client = createClient({ busAddress: bus.address })
  await client.export('/org/freedesktop/Notifications', server)
  await client.ownName(name, 4)
  await vi.waitFor(() => expect(notifier.isSupported()).toBe(true))

  const reports: string[] = []
  const [first, second] = ['First', 'Second'].map((title) => {
    const notification = notifier.create({ title, body: 'a < b & c', silent: title === 'First' })
    notification.onShown(() => reports.push(`${title} shown`))
    notification.onClicked(() => reports.push(`${title} clicked`))
    notification.onClosed(() => reports.push(`${title} closed`))
    return notification
  })
  first!.show()
  await vi.waitFor(() => expect(reports).toEqual(['First shown']))
  second!.show()
  second!.close()
  await vi.waitFor(() => expect(reports).toEqual(['First shown', 'Second shown', 'Second closed']))
  server.emit.ActionInvoked!(1, 'default')
  server.emit.NotificationClosed!(1, 2)
  await vi.waitFor(() => expect(reports.slice(3)).toEqual(['First clicked', 'First closed']))
  expect(received).toMatchObject([
    { title: 'First', body: 'a &lt; b &amp; c', hints: { 'suppress-sound': true } },
    { title: 'Second', hints: {} },
  ])
})
