import type { Page } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { buildSharedHouse, call, eventually, type House } from './support/house.ts'

let house: House
let page: Page

beforeAll(async () => {
  house = await buildSharedHouse()
  const application = await house.start()
  page = application.page
  await call(application, 'signIn')
})

afterAll(() => house.close())

beforeEach(() => house.service.faults.clear())

const composer = (agent: string) => page.getByRole('textbox', { name: `Message ${agent}`, exact: true })
const row = (agent: string) => page.getByRole('list', { name: 'Agents' }).getByRole('button', { name: agent }).first()
const hasFocus = (agent: string) => composer(agent).evaluate((field) => field === document.activeElement)

async function open(agent: string): Promise<void> {
  await row(agent).click()
  await eventually(async () => expect(await hasFocus(agent)).toBe(true))
}

async function jumpTo(text: string): Promise<void> {
  await page.keyboard.press('Control+k')
  await page.keyboard.type(text)
  await page.getByRole('option').first().waitFor()
  await page.keyboard.press('Enter')
}

test('what is typed after a jump is for the agent jumped to, unless the person has gone elsewhere', async () => {
  await open('Front Desk')
  await open('Juniper')
  await jumpTo('front')
  await page.keyboard.type('Hello')
  // A plain field, which the box is at first, has no content but a value.
  await eventually(async () => expect(await composer('Front Desk').textContent()).toBe('Hello'))

  house.service.faults.set({ requests: [{ on: 'GET /', do: 'hold' }] })
  await jumpTo('pricing')
  await page.getByRole('button', { name: 'Search agents' }).click()
  await page.keyboard.type('pri')
  house.service.faults.clear()
  await composer('Pricing Watch').waitFor()
  await page.getByRole('heading', { name: 'Pricing Watch', level: 1 }).waitFor()
  await page.keyboard.type('cing')
  expect(await page.getByRole('searchbox').inputValue()).toBe('pricing')
  await page.keyboard.press('Escape')
  await open('Juniper')
  expect(await composer('Juniper').textContent()).toBe('')
})

test('after a click on the conversation the person writes on where they were', async () => {
  await open('Juniper')
  const conversation = page.getByRole('region', { name: 'Conversation', exact: true })
  await conversation.getByText('Four lines are enough').click()
  await page.keyboard.type('Good ')
  await page.keyboard.press('ControlOrMeta+a')
  await conversation.locator('pre').last().click()
  await page.keyboard.type('work')
  await conversation.getByText('Four lines are enough').click()
  await open('Juniper')
  await page.keyboard.type('!')
  await page.keyboard.press('ControlOrMeta+a')
  await open('Juniper')
  await page.keyboard.type('!')
  expect(await composer('Juniper').textContent()).toBe('Good work!!')
  await composer('Juniper').fill('')
})

test('Enter in the search opens the first agent that was found, and writes nothing to it', async () => {
  await page.getByRole('button', { name: 'Search agents' }).click()
  // The first Escape ends what an input method composes.
  const input = await page.context().newCDPSession(page)
  await input.send('Input.imeSetComposition', { text: 'パ', selectionStart: 1, selectionEnd: 1 })
  await page.keyboard.press('Escape')
  await input.send('Input.imeSetComposition', { text: '', selectionStart: 0, selectionEnd: 0 })
  await page.keyboard.type('papertrail')
  await page.keyboard.press('Enter')
  await eventually(async () => expect(await hasFocus('Papertrail')).toBe(true))
  await page.getByRole('button', { name: 'Close search' }).click()
  expect(await row('Papertrail').getByText('Unsent draft').count()).toBe(0)
})

test('a click on the agent that is open reads nothing anew', async () => {
  await open('Juniper')
  const all = () => house.service.log.find('/agents/agent_juniper/orlet')
  const reads = () => all().filter(({ path }) => /\/orlet(?:\/events|\/warm)?$/.test(path)).length
  // The opening itself may still read. A click that reads would do so every time.
  await eventually(async () => {
    const before = reads()
    for (let click = 0; click < 3; click++) {
      await page.getByRole('button', { name: 'Search agents' }).focus()
      await open('Juniper')
    }
    expect(reads()).toBe(before)
  })
})

test('an agent that was renamed or moved without an answer is not called unsaved', async () => {
  const choose = async (item: string) => {
    await page.getByRole('list', { name: 'Agents' }).getByRole('button', { name: /^Moss/ }).click({ button: 'right' })
    await page.getByRole('menuitem', { name: item }).click()
  }
  const lose = (on: string) => house.service.faults.set({ requests: [{ on, do: 'cut-after', times: 1 }] })
  lose('PATCH /rename')
  await choose('Rename')
  const field = page.getByRole('textbox', { name: 'Rename Moss' })
  await field.fill('Moss and Fern')
  await field.press('Enter')
  await field.waitFor({ state: 'detached' })
  lose('PATCH /roster_position')
  const reads = () => house.service.log.find('GET /agents/page/roster').filter(({ status }) => status === 200).length
  const before = reads()
  await choose('Move to top')
  await eventually(() => expect(reads()).toBeGreaterThan(before))
  await page.evaluate(() => new Promise((resolve) => requestIdleCallback(resolve)))
  expect(await page.getByText('The new order could not be saved.').count()).toBe(0)
  await choose('Rename')
  await page.getByRole('textbox', { name: /^Rename/ }).fill('Moss')
  await page.keyboard.press('Enter')
})

test('an agent that somebody else has changed is deleted at the second try', async () => {
  const agents = () => house.service.state.organizations[0]!.agents
  await row('Moss').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Delete…' }).click()
  const question = page.getByRole('alertdialog', { name: 'Delete Moss?' })
  await question.waitFor()
  // It is to be answered first.
  await page.keyboard.press('Control+k')
  expect(await page.getByRole('combobox', { name: 'Command menu' }).count()).toBe(0)

  agents().find(({ name }) => name === 'Moss')!.sharingVersion++
  const confirm = question.getByRole('button', { name: 'Delete agent' })
  await confirm.click()
  // Read anew in between by chance, the agent is gone already.
  await eventually(async () =>
    expect((await question.count()) === 0 || (await question.getByRole('alert').isVisible())).toBe(true),
  )
  if ((await question.count()) > 0) await confirm.click()
  await question.waitFor({ state: 'detached' })
  expect(agents().map(({ name }) => name)).not.toContain('Moss')
})

test('a result that did not come along is missed in the conversation that it was for, and only there', async () => {
  await open('Juniper')
  await jumpTo('abandoned')
  const bringBack = page.getByRole('button', { name: 'Bring result back' })
  await bringBack.waitFor()
  house.service.faults.set({ requests: [{ on: 'GET /agents/agent_juniper/orlet', do: 'hold' }] })
  await bringBack.click()
  await open('Front Desk')
  await bringBack.waitFor({ state: 'detached' })
  house.service.faults.clear()
  const reads = house.service.log.find('GET /agents/agent_juniper/orlet')
  await eventually(() => expect(reads.every(({ status, closed }) => status !== 0 || closed)).toBe(true))
  await page.evaluate(() => new Promise((resolve) => requestIdleCallback(resolve)))
  expect(await page.getByRole('alert').count()).toBe(0)
  await open('Juniper')
  await page.getByRole('alert').getByText('The result was not brought back.').waitFor()
  await page.getByRole('button', { name: 'Dismiss' }).click()
  expect(await composer('Juniper').textContent()).toBe('')
})

test('the sidebar stops moving, also when a narrower window finds it folded already', async () => {
  const moving = page.locator('[data-animating]')
  await page.keyboard.press('Control+b')
  await page.getByRole('button', { name: 'Show sidebar' }).waitFor()
  await page.setViewportSize({ width: 900, height: 800 })
  await eventually(async () => expect(await moving.count()).toBe(0))
  await page.keyboard.press('Control+b')
  await page.getByRole('button', { name: 'Hide sidebar' }).waitFor()
  await eventually(async () => expect(await moving.count()).toBe(0))
})

test('in a narrow window, a link in the panel also closes the panel of the agent that it leads to', async () => {
  const { agents } = house.service.state.organizations[0]!
  const { conversations } = agents.find(({ name }) => name === 'Juniper')!
  const thread = { agent_id: 'agent_front_desk', conversation_id: 'thread_night' }
  Object.assign(
    conversations.get('thread_abandoned')!.messages.findLast(({ role }) => role === 'user')!,
    {
      thread_messages: [{ kind: 'report', title: 'Night report', href: '/night', thread }],
    },
  )
  await page.setViewportSize({ width: 900, height: 800 })
  for (const agent of ['Front Desk', 'Juniper']) {
    await open(agent)
    await page.getByRole('button', { name: `Toggle workspace for ${agent}` }).click()
  }
  const panel = page.getByRole('complementary')
  await panel.getByRole('button', { name: /^Count abandoned bookings/ }).click()
  await panel.getByRole('link', { name: 'Night report' }).click()
  await eventually(async () => expect(await hasFocus('Front Desk')).toBe(true))
})

test('a side panel that was made wide on a large screen leaves the conversation its room on a small one', async () => {
  await page.setViewportSize({ width: 1800, height: 800 })
  await open('Pricing Watch')
  await page.getByRole('button', { name: 'Toggle workspace for Pricing Watch' }).click()
  await page.getByRole('separator', { name: 'Resize side panel' }).press('End')
  const widthOf = async (name: string) => (await page.locator(name).boundingBox())!.width
  await eventually(async () => expect(await widthOf('#desktop-agent-side-panel')).toBe(768))
  await page.setViewportSize({ width: 1150, height: 800 })
  await eventually(async () => expect(await widthOf('section[data-conversation]')).toBeGreaterThan(390))
})
