import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import type { StandInService } from '../service/create-service.ts'
import { buildHouse, call, eventually, type House } from './support/house.ts'

const panelOf = (page: Page) => page.getByRole('complementary')
const pace = { deltaMs: 1, work: 0.1 }

async function openThreads(house: House): Promise<Page> {
  const application = await house.start()
  await call(application, 'signIn')
  const { page } = application
  await page.getByRole('button', { name: 'Toggle workspace for Juniper' }).click()
  await panelOf(page).getByRole('list', { name: 'Threads', exact: true }).waitFor()
  return page
}

const juniperOf = ({ state }: StandInService) => state.organizations[0]!.agents.find(({ name }) => name === 'Juniper')!

test(
  'a thread whose creation outlives the application is there once, with one first message',
  { timeout: 120_000 },
  async () => {
    const house = await buildHouse({ pace })
    const before = juniperOf(house.service).conversations.size
    const first = await house.start()
    await call(first, 'signIn')
    house.service.faults.set({ requests: [{ on: 'POST /orlet/threads', do: 'late', ms: 60_000, times: 1 }] })
    await first.page.getByRole('button', { name: 'New thread from this one' }).click()
    await first.page.getByRole('textbox', { name: 'First message' }).fill('Compare the seat maps')
    await first.page.getByRole('button', { name: 'Start', exact: true }).click()
    await eventually(() => expect(juniperOf(house.service).conversations.size).toBe(before + 1))
    await first.quit()

    const { page } = await house.start()
    await page.getByRole('button', { name: 'New thread from this one' }).click()
    await page.getByRole('button', { name: 'Retry' }).click()
    await panelOf(page).getByRole('heading', { name: 'Compare the seat maps' }).waitFor()
    const { conversations } = juniperOf(house.service)
    expect(conversations.size).toBe(before + 1)
    expect([...conversations.values()].at(-1)!.messages.filter(({ role }) => role === 'user')).toHaveLength(1)
    await page.getByRole('button', { name: 'New thread from this one' }).click()
    expect(await page.getByRole('textbox', { name: 'First message' }).inputValue()).toBe('')
  },
)

test('the form of a new thread says that it takes no files, and joins no two messages to one word', async () => {
  const house = await buildHouse({ pace })
  const application = await house.start()
  await call(application, 'signIn')
  house.service.faults.set({ requests: [{ on: 'GET /orlet/compute', do: 'late', ms: 60_000 }] })
  const { page } = application
  await page.getByRole('button', { name: 'New thread from this one' }).click()
  const field = page.getByRole('textbox', { name: 'First message' })
  await field.click()
  // Nobody knows yet where it could run.
  await page.keyboard.type('Compare the maps')
  await page.keyboard.press('Enter')
  await page.keyboard.type('Thank you')
  expect(await field.inputValue()).toBe('Compare the maps\nThank you')

  const { x, y } = (await field.boundingBox())!
  const devTools = await page.context().newCDPSession(page)
  const data = { items: [], files: [import.meta.filename], dragOperationsMask: 1 }
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
    await devTools.send('Input.dispatchDragEvent', { type, x: x + 20, y: y + 20, data })
  await page.getByRole('alert').getByText('Files can’t be attached here.').waitFor()
  expect(await page.getByText('Drop files to attach').count()).toBe(0)
})

test('a message that travels when its thread is closed arrives once, and what follows it stays', async () => {
  const house = await buildHouse({ pace })
  const page = await openThreads(house)
  const panel = panelOf(page)
  const field = panel.getByRole('textbox', { name: 'Message Juniper' })
  const row = panel.getByRole('button', { name: /^Count abandoned bookings/ })
  await row.click()
  await field.fill('And since Monday?')
  house.service.faults.set({ requests: [{ on: 'POST /inputs', do: 'cut-after', times: 1 }] })
  await field.press('Enter')
  await field.fill('Thank you')
  await panel.getByRole('button', { name: 'Back to threads' }).click()
  await expect.poll(() => row.evaluate((element) => element === document.activeElement)).toBe(true)

  await row.click()
  await eventually(async () => expect(await field.inputValue()).toBe('Thank you'))
  await panel.getByText('And since Monday?').waitFor()
  const thread = juniperOf(house.service).conversations.get('thread_abandoned')!
  const asked = () => [...thread.messages, ...thread.held.map(({ message }) => message)].map(({ text }) => text)
  expect(asked().filter((text) => text === 'And since Monday?')).toHaveLength(1)

  // In the centre, the thread has its only composer.
  await page.keyboard.press('ControlOrMeta+k')
  await page.getByRole('combobox').fill('Count abandoned')
  await page.getByRole('option', { name: /Count abandoned/ }).click()
  await page.getByRole('button', { name: 'Open main conversation for Juniper' }).waitFor()
  await eventually(async () => expect(await page.getByRole('textbox', { name: 'Message Juniper' }).count()).toBe(1))
  expect(await page.getByRole('textbox', { name: 'Message Juniper' }).textContent()).toBe('Thank you')
})

test('archiving by keyboard never loses the place, and a double click moves one thread', async () => {
  const house = await buildHouse()
  const page = await openThreads(house)
  const panel = panelOf(page)
  const focused = () => page.evaluate(() => document.activeElement?.closest('button')?.textContent ?? '')
  house.service.faults.set({
    commands: [{ action: 'threads.archive', do: 'refuse', code: 'active_turn', times: 1 }],
  })
  await panel.getByRole('button', { name: 'Archive Tidy the seat map styles' }).press('Enter')
  await eventually(async () => expect(await focused()).toContain('Port the ticket printer'))
  await panel.getByText('It is still working. Stop it first.').waitFor()
  expect(await focused()).toContain('Port the ticket printer')

  await panel.getByRole('button', { name: 'Archive Port the ticket printer' }).press('Enter')
  await eventually(async () => expect(await focused()).toContain('Renew the map licence'))
  await panel.getByRole('button', { name: /^Archived on computers 2/ }).click()
  const restore = panel.getByRole('button', { name: 'Restore Port the ticket printer' })
  await restore.waitFor()
  expect(await panel.getByRole('button', { name: /^Port the ticket printer/ }).count()).toBe(1)

  // The next row comes up under the second press.
  await restore.dblclick()
  await panel.getByRole('button', { name: 'Archive Port the ticket printer' }).waitFor()
  const restored = house.service.computer.commands.filter(({ action }) => action.endsWith('threads.unarchive'))
  expect(restored).toHaveLength(1)
})

test('a request to a computer is never sent twice, whatever happens to its answer', { timeout: 120_000 }, async () => {
  const house = await buildHouse()
  let page = await openThreads(house)
  const open = async () => {
    await panelOf(page)
      .getByRole('button', { name: /^Port the ticket printer/ })
      .click()
    await panelOf(page).getByText('12 mm is fine').waitFor()
  }
  const field = () => panelOf(page).getByRole('textbox', { name: 'Message Claude Code' })
  const commands = (action: string) =>
    house.service.computer.commands.filter((command) => command.action === `claude.${action}`)
  await open()
  house.service.faults.set({
    requests: [{ on: 'POST /operations', action: 'turns.start', do: 'cut-after', times: 1 }],
  })
  await field().fill('Cut at 10 mm')
  await field().press('Enter')
  const check = () => panelOf(page).getByRole('button', { name: 'Check same request' })
  await check().waitFor()
  await expect.poll(() => field().isDisabled()).toBe(true)

  await page.reload()
  await panelOf(page).getByRole('list', { name: 'Threads', exact: true }).waitFor()
  await open()
  expect(await field().inputValue()).toBe('Cut at 10 mm')
  await check().click()
  await panelOf(page).getByText('The coding agent accepted the operation.').waitFor()
  await eventually(async () => expect(await field().inputValue()).toBe(''))
  expect(commands('turns.start')).toHaveLength(1)

  // The next message need not wait until the last one can be seen.
  await field().fill('Then print one')
  await field().press('Enter')
  await eventually(() => expect(commands('turns.start')).toHaveLength(2))

  // The second release is a request of its own.
  await panelOf(page).getByText('Done: Then print one').waitFor({ timeout: 15_000 })
  for (const count of [1, 2]) {
    await panelOf(page).getByRole('button', { name: 'Release thread' }).click()
    await page.getByRole('dialog').getByRole('button', { name: 'Release thread' }).click()
    await page.getByRole('dialog').waitFor({ state: 'hidden' })
    await panelOf(page).getByText('The local control connection is released. History is kept.').waitFor()
    expect(commands('threads.release')).toHaveLength(count)
  }

  // An end that the service refused is over.
  house.service.faults.set({
    requests: [{ on: 'POST /operations', action: 'threads.end', do: 'answer', status: 403, error: 'Not yours.' }],
  })
  await panelOf(page).getByRole('button', { name: 'End session' }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'End session' }).click()
  await page.getByRole('dialog').getByText('Not yours.').waitFor()
  await page.getByRole('dialog').getByRole('button', { name: 'Cancel' }).click()
  await panelOf(page).getByRole('button', { name: 'Dismiss receipt' }).click()
  await eventually(async () => expect(await field().isEnabled()).toBe(true))
})

test('a message to a thread that was deleted comes back, and its title stays', async () => {
  const house = await buildHouse({ pace })
  const page = await openThreads(house)
  const panel = panelOf(page)
  await panel.getByRole('button', { name: /^Count abandoned bookings/ }).click()
  const field = panel.getByRole('textbox', { name: 'Message Juniper' })
  await field.fill('And since Monday?')
  juniperOf(house.service).conversations.delete('thread_abandoned')
  await field.press('Enter')
  await panel.getByText('This thread was deleted. Your message was not sent.').waitFor()
  expect(await field.inputValue()).toBe('And since Monday?')
  await panel.getByRole('heading', { name: 'Count abandoned bookings' }).waitFor()
})

test('a thread that is deleted while it is open says so, and what was begun there goes on in the main one', async () => {
  const house = await buildHouse({ pace })
  const page = await openThreads(house)
  const panel = panelOf(page)
  await panel.getByRole('button', { name: /^Count abandoned bookings/ }).click()
  await panel.getByRole('textbox', { name: 'Message Juniper' }).fill('And since Monday?')
  juniperOf(house.service).conversations.delete('thread_abandoned')
  // The stream is opened again.
  for (const unreachable of [true, false]) house.service.faults.set({ unreachable })
  await panel.getByText('This thread was deleted.').waitFor()
  await panel.getByRole('button', { name: 'Back to threads' }).click()
  await page.getByText('This thread was deleted. What you had written to it is here now.').waitFor()
  expect(await page.getByRole('textbox', { name: 'Message Juniper' }).textContent()).toBe('And since Monday?')
})
