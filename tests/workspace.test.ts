import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { buildHouse, call, eventually } from './support/house.ts'

const rosterOf = (page: Page) => page.getByRole('list', { name: 'Agents' }).getByRole('button')
const paragraphsOf = (page: Page) =>
  page.getByRole('region', { name: 'Conversation', exact: true }).getByRole('paragraph')

test('without the service the last workspace is there; after the sign-out nothing of it is left', async () => {
  const house = await buildHouse()
  const first = await house.start()
  await call(first, 'signIn')
  await rosterOf(first.page).filter({ hasText: 'Pricing Watch' }).click()
  await first.page.getByRole('heading', { name: 'Pricing Watch', level: 1 }).waitFor()
  // Its card takes the place of a text.
  await first.page.getByRole('region', { name: 'Baltic fares, one way with a car' }).waitFor()
  await first.page.waitForLoadState('networkidle')
  const written = await paragraphsOf(first.page).allTextContents()
  await first.quit()

  house.service.faults.set({ unreachable: true })
  const { page } = await house.start()
  await page.getByRole('heading', { name: 'Pricing Watch', level: 1 }).waitFor()
  await eventually(async () => expect(await paragraphsOf(page).allTextContents()).toEqual(written))
  const names = house.service.state.organizations[0]!.agents.map(({ name }) => name)
  expect(names.length).toBeGreaterThan(10)
  const roster = await rosterOf(page).allTextContents()
  expect(names.filter((name, index) => !roster[index]?.startsWith(name))).toEqual([])

  house.service.faults.clear()
  await page.getByRole('button', { name: 'Your account' }).click()
  await page.getByRole('menuitem', { name: 'Sign out' }).click()
  await page.getByRole('button', { name: 'Sign in' }).waitFor()
  const left = await page.content()
  expect(['Ada Holm', ...names, ...written].filter((text) => left.includes(text))).toEqual([])
})
