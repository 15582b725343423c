import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { buildHouse, call, eventually, type House } from './support/house.ts'

const panelOf = (page: Page) => page.getByRole('complementary')
const storeOf = (page: Page) => page.getByRole('region', { name: 'Store' })

async function signIn(house: House, isFirst = true): Promise<Page> {
  const application = await house.start()
  if (isFirst) await call(application, 'signIn')
  return application.page
}

async function openAgent(page: Page, name: string): Promise<void> {
  await page.getByRole('list', { name: 'Agents' }).getByRole('button').filter({ hasText: name }).first().click()
  await page.getByRole('heading', { name, level: 1 }).waitFor()
}

async function openSetup(page: Page, agent: string, view: RegExp): Promise<void> {
  await openAgent(page, agent)
  await page.getByRole('button', { name: 'Setup', exact: true }).click()
  await panelOf(page).getByRole('button', { name: view }).click()
}

async function openStore(page: Page): Promise<void> {
  await page.getByRole('button', { name: 'Store' }).click()
  await storeOf(page).getByRole('heading', { name: 'Organization connections' }).waitFor()
}

test('an app that is allowed in the browser can be used at once', async () => {
  const house = await buildHouse()
  const page = await signIn(house)
  await openSetup(page, 'Ledger', /^Integrations/)
  await panelOf(page).getByRole('button', { name: 'Add an integration' }).click()
  await page.getByRole('searchbox', { name: 'Find integrations' }).fill('goo cal')
  await page.getByRole('button', { name: 'Connect Google Calendar to Ledger' }).click()
  await page.getByRole('menuitem', { name: 'Sign in and add to Ledger' }).click()
  await panelOf(page).getByRole('region', { name: 'Enabled' }).getByText('Google Calendar').waitFor()

  // Whoever quickly goes down the list meets each switch where it was.
  const list = await panelOf(page).getByRole('switch').all()
  const switches = await Promise.all(
    list.map(async (each) => ({
      name: (await each.getAttribute('aria-label'))!,
      wasOn: await each.isChecked(),
      place: (await each.boundingBox())!,
    })),
  )
  for (const { place } of switches) {
    await page.mouse.click(place.x + 5, place.y + 5)
    await page.waitForTimeout(200)
  }
  for (const { name, wasOn } of switches)
    expect(await panelOf(page).getByRole('switch', { name }).isChecked(), name).toBe(!wasOn)
})

test('an app from the Store waits to be turned on', async () => {
  const house = await buildHouse()
  const page = await signIn(house)
  await openAgent(page, 'Ledger')
  await openStore(page)
  await storeOf(page).getByRole('searchbox').fill('notion')
  await storeOf(page).getByRole('button', { name: 'Connect account, Notion' }).click()
  await page.getByRole('button', { name: 'Add account' }).click()
  await page.getByRole('dialog').getByText('Connected', { exact: true }).waitFor()
  await page.keyboard.press('Escape')
  await storeOf(page).getByRole('region', { name: 'Installed' }).getByText('Notion').waitFor()
  expect(await storeOf(page).getByRole('switch', { name: 'Let Ledger use Notion' }).isChecked()).toBe(false)
})

test('nothing opens for whoever has left the Store meanwhile', async () => {
  const house = await buildHouse()
  const page = await signIn(house)
  await openStore(page)
  house.service.faults.set({ requests: [{ on: 'POST /authorize', do: 'hold' }] })
  await storeOf(page).getByRole('searchbox').fill('notion')
  await storeOf(page).getByRole('button', { name: 'Connect account, Notion' }).click()
  await page.getByRole('button', { name: 'Add account' }).click()
  await eventually(() => expect(house.service.log.find('POST /authorize')).toHaveLength(1))
  await page.keyboard.press('Escape')
  await storeOf(page).getByRole('button', { name: 'Back to chat' }).click()
  house.service.faults.clear()
  await eventually(() => expect(house.service.log.find('POST /authorize')[0]?.status).toBe(200))
  await page.waitForTimeout(500)
  expect((await house.openedAddresses()).filter((address) => address.includes('/connect/authorize'))).toEqual([])
})

test('an MCP server whose making was not answered is there once, also after a restart', async () => {
  const house = await buildHouse()
  const first = await house.start()
  await call(first, 'signIn')
  await openStore(first.page)
  await first.page.getByRole('button', { name: 'Add MCP server' }).click()
  const form = (page: Page) => page.getByRole('form', { name: 'Add an MCP server' })
  await form(first.page).getByRole('textbox', { name: 'Name' }).pressSequentially('Harbour berths')
  await form(first.page).getByRole('textbox', { name: 'Server URL' }).fill('https://berths.tern.example/mcp')
  house.service.faults.set({ requests: [{ on: 'POST /custom_mcp', do: 'cut-after', times: 1 }] })
  await form(first.page).getByRole('button', { name: 'Connect MCP server' }).click()
  await form(first.page).getByRole('alert').waitFor()
  await first.quit()

  const page = await signIn(house, false)
  await openStore(page)
  await form(page).getByRole('button', { name: 'Continue connection' }).click()
  await eventually(() => {
    const made = house.service.state.organizations[0]!.appAccounts.filter(({ name }) => name === 'Harbour berths')
    expect(made).toMatchObject([{ status: 'active' }])
  })
  const keys = house.service.log.find('POST /custom_mcp').map(({ key }) => key)
  expect(keys).toHaveLength(2)
  expect(keys[1]).toBe(keys[0])
  await eventually(async () => expect(await form(page).getByRole('textbox', { name: 'Name' }).inputValue()).toBe(''))
})

async function filesHolding(folder: string, text: string): Promise<string[]> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true })
  const files = entries.filter((entry) => entry.isFile()).map(({ parentPath, name }) => join(parentPath, name))
  const found = await Promise.all(
    files.map(async (file) => ((await readFile(file).catch(() => '')).includes(text) ? [file] : [])),
  )
  return found.flat()
}

test('the bot’s credentials are kept nowhere, and a channel is published once', async () => {
  const house = await buildHouse()
  const page = await signIn(house)
  await openSetup(page, 'Ledger', /^Slack/)
  const panel = panelOf(page)
  await panel.getByRole('button', { name: /^As Ledger/ }).click()
  await panel.getByRole('button', { name: 'Prepare' }).click()
  await panel.getByRole('textbox', { name: 'Bot User OAuth Token' }).fill('xoxb-harbour-token')
  await panel.getByRole('textbox', { name: 'Signing secret' }).fill('harbour-secret')
  await panel.getByRole('button', { name: 'Connect bot' }).click()
  await eventually(async () => {
    await panel.getByRole('button', { name: 'Check connection' }).click({ timeout: 500 })
    await panel.getByText('Where should Ledger reply?').waitFor({ timeout: 500 })
  })

  await panel.getByPlaceholder('Search Slack channels…').fill('releases')
  await page.getByRole('option', { name: /#releases/ }).click()
  house.service.faults.set({ requests: [{ on: 'POST /orlet/slack', do: 'cut-after', times: 1 }] })
  await panel.getByRole('button', { name: 'Publish', exact: true }).click()
  await panel.getByRole('alert').waitFor()
  await panel.getByRole('button', { name: 'Publish', exact: true }).click()
  await panel.getByRole('button', { name: 'Disconnect #releases' }).waitFor()
  const keys = house.service.log.find('POST /orlet/slack').flatMap(({ key }) => key ?? [])
  expect(keys).toHaveLength(2)
  expect(keys[1]).toBe(keys[0])

  const stored = await page.evaluate(() =>
    JSON.stringify([Object.entries(localStorage), Object.entries(sessionStorage)]),
  )
  for (const secret of ['xoxb-harbour-token', 'harbour-secret']) {
    expect(JSON.stringify(house.service.log.find())).not.toContain(secret)
    expect(stored).not.toContain(secret)
    expect(await filesHolding(house.dataFolder, secret)).toEqual([])
  }
})
