import { setTimeout as pause } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { buildHouse, call, eventually } from './support/house.ts'
import { openTestSite } from './support/test-site.ts'

/** A move has the agents read anew. */
async function readAgents(page: Page): Promise<void> {
  const moss = page.getByRole('list', { name: 'Agents' }).getByRole('button', { name: /^Moss/ })
  await moss.click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Move up' }).click()
}

test('agents that need the person are answered or put aside one by one, also without the mouse', async () => {
  const house = await buildHouse()
  const app = await house.start()
  const { page } = app
  await call(app, 'signIn')
  await page.getByRole('button', { name: 'Mission Control, 4 need you' }).waitFor()
  await page.keyboard.press('Control+k')
  await page.keyboard.type('mission')
  await page.keyboard.press('Enter')

  const screen = page.getByRole('region', { name: 'Mission Control' })
  await screen.getByRole('article', { name: 'Ledger: Asked you a question' }).waitFor()
  await page.keyboard.press('k')
  await screen.getByRole('article', { name: 'Night Shift: Setup failed' }).waitFor()

  // Held down, the key puts one agent aside, not everybody.
  await page.keyboard.down('e')
  for (let repeat = 0; repeat < 5; repeat++) await page.keyboard.down('e')
  await page.keyboard.up('e')
  await screen.getByRole('article', { name: 'Front Desk: New updates' }).waitFor()
  await page.getByRole('button', { name: 'Mission Control, 3 need you' }).waitFor()

  // Nor does a double click.
  await screen.getByRole('button', { name: 'Mark seen' }).dblclick()
  await page.getByRole('button', { name: 'Mission Control, 2 need you' }).waitFor()

  // Whoever looks at a question has not answered it.
  await page.keyboard.press('j')
  await screen.getByRole('article', { name: /Ledger/ }).waitFor()
  await page.keyboard.press('Enter')
  await page.getByRole('heading', { name: 'Ledger', level: 1 }).waitFor()
  await eventually(() => expect(house.service.log.find('POST /marked_read')).toHaveLength(3))
  await page.getByRole('button', { name: 'Mission Control, 2 need you' }).waitFor()

  // The row of the agent that is open leads back to it too.
  await page.getByRole('button', { name: /^Mission Control/ }).click()
  await screen.waitFor()
  await page
    .getByRole('list', { name: 'Agents' })
    .getByRole('button', { name: /^Ledger/ })
    .first()
    .click()
  await screen.waitFor({ state: 'detached' })
})

test('the card that somebody reads stays when another agent comes before it', async () => {
  const house = await buildHouse()
  const agentOf = (name: string) => house.service.state.organizations[0]!.agents.find((agent) => agent.name === name)!
  const app = await house.start()
  const { page } = app
  await call(app, 'signIn')
  await page.getByRole('button', { name: 'Mission Control, 4 need you' }).click()
  const screen = page.getByRole('region', { name: 'Mission Control' })
  const ledger = screen.getByRole('article', { name: 'Ledger: Asked you a question' })
  await ledger.waitFor()
  Object.assign(agentOf('Moss'), { attention: 'question', lastReplyAt: new Date().toISOString() })
  await readAgents(page)
  await page.getByRole('button', { name: 'Mission Control, 5 need you' }).waitFor()
  expect(await ledger.isVisible()).toBe(true)

  // A card that goes by itself takes its buttons along, but not the keys.
  house.service.faults.set({ requests: [{ on: 'GET /agents/page/roster', do: 'hold' }] })
  await readAgents(page)
  await page.locator('[data-slot=agent-roster-row]:focus').waitFor()
  await ledger.getByRole('button', { name: 'Open' }).focus()
  agentOf('Ledger').status = 'paused'
  house.service.faults.clear()
  await ledger.waitFor({ state: 'detached' })
  const card = await screen.getByRole('article').getAttribute('aria-label')
  await page.keyboard.press('j')
  await eventually(async () => expect(await screen.getByRole('article').getAttribute('aria-label')).not.toBe(card))
})

test('whoever comes for a request finds it, however much was said since', async () => {
  const house = await buildHouse()
  const mate = house.service.state.organizations[0]!.agents.find(({ name }) => name === 'Second Mate')!
  const { messages } = mate.conversations.get('main')!
  const last = messages.at(-1)!
  // More than one page of messages.
  for (let berth = 0; berth < 100; berth++) {
    const text = `Berth ${berth} is free.\n\nSo is the next one.`
    messages.push({ ...last, id: `msg_berth_${berth}`, text, parts: [{ id: 'text', type: 'text', text }] })
  }
  const app = await house.start()
  const { page } = app
  await call(app, 'signIn')
  const request = page.getByRole('region', { name: 'Archive Atlas (@atlas)?' })
  // The second time everything is known already.
  for (let visit = 0; visit < 2; visit++) {
    await page.getByRole('button', { name: /^Mission Control/ }).click()
    await page
      .getByRole('region', { name: 'Needs you' })
      .getByRole('button', { name: /^Second Mate/ })
      .click()
    await page.getByRole('article', { name: 'Second Mate: Wants your approval' }).waitFor()
    await page.keyboard.press('Enter')
    const hasFocus = () => request.evaluate((card) => card.parentElement === document.activeElement)
    await eventually(async () => expect(await hasFocus()).toBe(true))
    const { y } = (await request.boundingBox())!
    expect(y).toBeGreaterThan(60)
    expect(y).toBeLessThan(120)
    await page.getByRole('button', { name: 'Scroll to end' }).click()
  }
})

test('a minimised window asks for nothing, and the map for three cards at once', async () => {
  const house = await buildHouse()
  const desktop = await house.openDesktop()
  const app = await house.start({ desktop })
  const { page } = app
  await call(app, 'signIn')
  const { log, faults } = house.service
  faults.set({ requests: [{ on: 'GET /mission_control_card', do: 'slow', ms: 1000 }] })
  await page.getByRole('button', { name: /^Mission Control/ }).click()
  await page.getByRole('radio', { name: 'Map' }).click()
  // Juniper has the most threads.
  await page.getByRole('button', { name: /^Run the phone tests, thread/ }).waitFor({ state: 'attached' })
  const juniper = page.locator('[data-card=agent_juniper]')
  await juniper.click()

  const cards = () => log.find('GET /mission_control_card')
  await eventually(() => expect(cards().length).toBeGreaterThan(3))
  for (let look = 0; look < 20; look++) {
    expect(cards().filter(({ status, closed }) => status === 0 && !closed).length).toBeLessThanOrEqual(3)
    await pause(100)
  }

  // The card that is read stays where it is when the map grows above it.
  const place = async () => Math.round((await juniper.boundingBox())!.y)
  const before = await place()
  for (const agent of house.service.state.organizations[0]!.agents.slice(1)) agent.attention = 'question'
  await readAgents(page)
  await page.locator('[data-card=agent_moss][data-bucket=needs_you]').waitFor({ state: 'attached' })
  expect(await place()).toBe(before)

  await desktop.act('windowminimize', await desktop.act('getactivewindow'))
  await pause(3000)
  log.clear()
  await pause(8000)
  expect(log.find('mission_control')).toEqual([])
})

test('an app opens beside the agent that made it, and shows what is published anew', async () => {
  const site = await openTestSite()
  const house = await buildHouse()
  const [board] = house.service.state.organizations[0]!.teamApps
  Object.assign(board!, { url: site.origin })
  const app = await house.start()
  await call(app, 'signIn')
  const { page } = app
  await page.getByTitle('Apps your agents built').click()
  await page.getByRole('button', { name: /^Fare board/ }).click()
  await page.getByRole('heading', { name: 'Pricing Watch', level: 1 }).waitFor()
  const loads = () => site.told.filter((text) => text === 'bridge undefined').length
  await eventually(() => expect(loads()).toBe(1))
  await eventually(() => expect(house.service.log.find('GET /agent_sites/site_fare_board')).not.toEqual([]))
  Object.assign(board!, { deployments_count: 8 })
  await eventually(() => expect(loads()).toBe(2))
})
