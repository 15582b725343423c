import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { startPersonBrowser } from '#core/browser/testing/person-browser.ts'
import { buildHouse, call, eventually } from './support/house.ts'
import { openTestSite } from './support/test-site.ts'

const agentId = 'agent_juniper'

test('an agent uses what the person shares of their own browser, asks before it pays, and stops when told', async () => {
  const site = await openTestSite()
  const house = await buildHouse({ lendsComputers: true })
  const desktop = await house.openDesktop()
  const home = join(house.dataFolder, 'home')
  await mkdir(home)
  const person = await startPersonBrowser(desktop.env.XDG_CONFIG_HOME)
  onTestFinished(person.close)
  const application = await house.start({ desktop, env: { HOME: home } })
  await call(application, 'signIn')
  let deviceId = ''
  await eventually(async () => {
    const status = await call(application, 'deviceBackgroundStatus')
    expect(status).toMatchObject({ deviceId: expect.stringContaining('device_registration_') })
    deviceId = (status as { deviceId: string }).deviceId
  })
  const press = async (title: string, ...keys: readonly string[]) => {
    await eventually(() => desktop.act('search', '--onlyvisible', '--name', title))
    // Its buttons are deaf at first.
    await new Promise((resolve) => setTimeout(resolve, 1_000))
    await desktop.act('key', ...keys)
  }
  const { order, listening } = house.service.browserOperations
  const ask = (command: string, more = {}) =>
    order({ deviceId, agentId, command, arguments: { browser: 'user', ...more } })
  expect(listening()).toBe(0)
  const enabled = call(application, 'enableLocalDevice', deviceId)
  await press('Agent access', 'Tab', 'Return')
  await enabled
  await eventually(() => expect(listening()).toBe(1))
  expect(await ask('tabs')).toMatchObject({ code: 'user_browser_off' })

  const path = `/api/v1/organizations/org_tern/devices/${deviceId}/user_browser_access`
  const body = JSON.stringify({ access: 'agent_tabs' })
  expect(await call(application, 'request', { path, method: 'POST', body })).toMatchObject({ status: 200 })
  const page = await person.context.newPage()
  await page.goto(site.origin)
  const sharing = ask('share_tab')
  await press('Share a tab', 'shift+Tab', 'Return')
  const shared = await sharing
  expect(shared).toMatchObject({ ok: true, result: { title: 'Nobody' } })
  const { tab_id } = (shared as { result: Record<string, unknown> }).result

  await page.setContent('<button onclick="document.title = 1">Pay</button>')
  await ask('read', { tab_id })
  const paying = ask('click', { tab_id, ref: 'e1' })
  await press('Agent in your browser', 'Return')
  expect(await paying).toMatchObject({ code: 'declined' })
  const badge = page.locator('quillmar-agent-badge')
  await eventually(async () => {
    await badge.click({ position: { x: 215, y: 18 }, timeout: 1_000 })
    expect(await badge.count()).toBe(0)
  })
  expect(await ask('read', { tab_id })).toMatchObject({ code: 'tab_not_shared' })

  const again = ask('share_tab')
  await press('Share a tab', 'shift+Tab', 'Return')
  await again
  await badge.waitFor()
  await call(application, 'releaseUserBrowser', deviceId)
  await eventually(async () => expect(await badge.count()).toBe(0))
})
