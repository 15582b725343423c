import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { startNotificationServer } from '../src/platform/linux/testing/notification-server.ts'
import { startPrivateBus } from '../src/platform/linux/testing/private-bus.ts'
import { buildHouse, call, eventually } from './support/house.ts'

/** Without a display the window always has the focus, so its guard is made to report otherwise. */
async function lookAway(page: Page): Promise<void> {
  const session = await page.context().newCDPSession(page)
  const worlds: number[] = []
  session.on('Runtime.executionContextCreated', ({ context }) => worlds.push(context.id))
  await session.send('Runtime.enable')
  const expression = `document.hasFocus = () => false; dispatchEvent(new Event('blur'))`
  for (const contextId of worlds) await session.send('Runtime.evaluate', { expression, contextId })
  await session.detach()
}

test('a click on a notification opens its conversation, also when the desktop was slow at the start', async () => {
  const server = await startNotificationServer(process.env.DBUS_SESSION_BUS_ADDRESS!, 3500)
  const house = await buildHouse()
  const application = await house.start()
  await call(application, 'signIn')
  const { page } = application
  await page.getByRole('heading', { name: 'Juniper', level: 1 }).waitFor()
  const notification = {
    userId: 'usr_ada',
    organizationId: 'org_tern',
    agentId: 'agent_pricing_watch',
    messageId: 'msg_new',
    title: 'Pricing Watch',
    body: 'Fares are up again',
  }
  expect(await call(application, 'notifyAgent', notification)).toBe(false)
  await lookAway(page)
  expect(await call(application, 'notifyAgent', notification)).toBe(true)
  await eventually(() => expect(server.received).toMatchObject([{ title: 'Pricing Watch' }]))
  // Nothing may stand before the conversation, or keep the keyboard from it.
  await page.keyboard.press('Control+k')
  await page.keyboard.type('settings')
  await page.keyboard.press('Enter')
  await page.getByRole('dialog', { name: 'Appearance' }).waitFor()
  server.click(1)
  await page.getByRole('heading', { name: 'Pricing Watch', level: 1 }).waitFor()
  await page.locator('[aria-label="Message Pricing Watch"]:focus').waitFor()

  // In a narrow window the agent's panel covers its conversation.
  await page.setViewportSize({ width: 760, height: 560 })
  await page.getByRole('button', { name: 'Toggle workspace for Pricing Watch' }).click()
  await page.getByRole('complementary').waitFor()
  expect(await call(application, 'notifyAgent', { ...notification, messageId: 'msg_newer' })).toBe(true)
  await eventually(() => expect(server.received).toHaveLength(2))
  server.click(2)
  await page.locator('[aria-label="Message Pricing Watch"]:focus').waitFor()
  // So does the browser.
  await page.getByRole('button', { name: 'Open browser' }).click()
  await page.getByRole('complementary', { name: 'Browser' }).waitFor()
  expect(await call(application, 'notifyAgent', { ...notification, messageId: 'msg_newest' })).toBe(true)
  await eventually(() => expect(server.received).toHaveLength(3))
  server.click(3)
  await page.locator('[aria-label="Message Pricing Watch"]:focus').waitFor()
  server.stop()
})

test('a start that fails says why on the desktop, since a menu shows no terminal', async () => {
  const bus = await startPrivateBus()
  onTestFinished(bus.stop)
  const server = await startNotificationServer(bus.address)
  onTestFinished(() => void server.stop())
  const house = await buildHouse()
  const env = { QUILLMAR_DESKTOP_ORIGIN: 'http://service.example', DBUS_SESSION_BUS_ADDRESS: bus.address }
  await expect(house.start({ env })).rejects.toThrow('ended with 1')
  expect(server.received).toMatchObject([
    { title: 'Quillmar could not start', body: 'Quillmar requires HTTPS or a local development server' },
  ])
})
