import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { createNotifier } from './notifications.ts'
import { startNotificationServer } from './testing/notification-server.ts'
import { type PrivateBus, startPrivateBus } from './testing/private-bus.ts'

let bus: PrivateBus
let server: Awaited<ReturnType<typeof startNotificationServer>>

beforeAll(async () => {
  bus = await startPrivateBus()
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', bus.address)
})
afterAll(async () => {
  server.stop()
  await bus.stop()
  vi.unstubAllEnvs()
})

test('notifications are shown, clicked and closed once a server is there', async () => {
  const notifier = createNotifier(() => 'Quillmar', 'quillmar-desktop')
  expect(await notifier.isSupported()).toBe(false)

  server = await startNotificationServer(bus.address)
  expect(await notifier.isSupported()).toBe(true)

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
  server.click(1)
  await vi.waitFor(() => expect(reports.slice(3)).toEqual(['First clicked', 'First closed']))
  expect(server.received).toMatchObject([
    { title: 'First', body: 'a &lt; b &amp; c', hints: { 'suppress-sound': true } },
    { title: 'Second', icon: 'quillmar-desktop', hints: { 'desktop-entry': 'quillmar-desktop' } },
  ])
})
