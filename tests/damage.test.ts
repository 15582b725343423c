import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { buildHouse, call, eventually } from './support/house.ts'

const rosterOf = (page: Page) => page.getByRole('list', { name: 'Agents' }).getByRole('button')
const conversationOf = (page: Page) => page.getByRole('region', { name: 'Conversation', exact: true })
const composerOf = (page: Page) => page.getByRole('textbox', { name: /message/i })

test('records that the service sends damaged lock nobody out, and neither does what was kept of them', async () => {
  const house = await buildHouse()
  const names = house.service.state.organizations[0]!.agents.map(({ name }) => name)
  const first = await house.start()
  await call(first, 'signIn')
  await rosterOf(first.page).filter({ hasText: 'Pricing Watch' }).click()
  const written = 'Not yet. Baltic fares are down 4 % since Monday'
  await conversationOf(first.page).getByText(written).waitFor()
  await composerOf(first.page).fill('Half a thought')

  house.service.faults.set({
    records: [
      { on: 'GET /me', member: 'name', value: 5 },
      { on: 'GET /agents/page/roster', member: 'agents.0.name', value: null },
      { on: 'GET /agents/page/roster', member: 'agents.*.preview', value: 'odd' },
      { on: 'GET /agents/page', member: 'selected_agent.status' },
      { on: 'GET /orlet', member: 'messages.0', value: null },
      { on: 'GET /orlet', member: 'run', value: 'odd' },
      { on: 'event snapshot', member: 'messages.0.role', value: 'odd' },
      { on: 'event snapshot', member: 'can_send' },
    ],
  })
  const check = async ({ page }: { page: Page }) => {
    // Until then the window shows two message boxes, one of them only drawn.
    await page.locator('#last-view').waitFor({ state: 'detached' })
    await conversationOf(page).getByText(written).first().waitFor()
    await eventually(async () => {
      const roster = await rosterOf(page).allTextContents()
      expect(names.filter((name, index) => !roster[index]?.startsWith(name))).toEqual([])
    })
    expect(await composerOf(page).textContent()).toBe('Half a thought')
  }
  await first.quit()
  const second = await house.start()
  await check(second)
  await second.page.waitForLoadState('networkidle')
  await check(second)
  await second.quit()

  house.service.faults.set({ unreachable: true })
  await check(await house.start())
})

test('a page that crashed comes back with a fresh view and the draft, and can be left', async () => {
  const house = await buildHouse()
  const application = await house.start()
  const { page } = application
  await call(application, 'signIn')
  await composerOf(page).fill('Half a thought')
  const crash = async () => {
    const toggle = await page
      .getByRole('button', { name: /sidebar/i })
      .first()
      .elementHandle()
    await toggle!.evaluate(async (button: HTMLElement) => {
      const { fromEntries } = Object
      // The frame around all panes needs it, and so does much else, which is to notice nothing.
      Object.fromEntries = () => {
        throw new Error('Made to fail')
      }
      button.click()
      while (button.isConnected) await new Promise((done) => setTimeout(done))
      Object.fromEntries = fromEntries
    })
    await page.getByText('Quillmar couldn’t show your workspace').waitFor()
  }
  await crash()
  house.service.log.clear()
  await page.getByRole('button', { name: 'Try again' }).click()
  await eventually(async () => expect(await composerOf(page).textContent()).toBe('Half a thought'))
  expect(house.service.log.find('GET /agents/page/roster')).not.toEqual([])

  await crash()
  await page.getByRole('button', { name: 'Sign out' }).click()
  await page.getByRole('button', { name: 'Sign in' }).waitFor()
})
