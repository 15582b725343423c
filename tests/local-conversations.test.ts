import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { pause } from '#shared/clock.ts'
import { startModelServer } from '#runtime/testing/model-server.ts'
import { buildHouse, call, eventually } from './support/house.ts'

const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name, exact: true })
const locals = (page: Page) => page.getByRole('list', { name: 'Local Orlets' }).getByRole('button')
const box = (page: Page, agent: string) => page.getByRole('textbox', { name: `Message ${agent}`, exact: true })
const hasFocus = (page: Page, agent: string) =>
  eventually(async () =>
    expect(await box(page, agent).evaluate((field) => field === document.activeElement)).toBe(true),
  )
const said = (page: Page) =>
  page.getByRole('region', { name: 'Local conversation' }).getByRole('paragraph').allTextContents()

async function choose(page: Page, field: string, option: string): Promise<void> {
  await page.getByLabel(field, { exact: true }).click()
  await page.getByRole('option', { name: option }).click()
}

/** Fills the form of a new agent and starts a conversation. */
async function createAgent(page: Page, name: string, connect: () => Promise<void>): Promise<void> {
  await button(page, 'New Orlet').click()
  await page.getByText('Runs on this computer').click()
  await page.getByLabel('Name', { exact: true }).fill(name)
  await choose(page, 'Runtime', 'OpenClaw')
  await connect()
  await page.getByLabel('Project folder', { exact: true }).fill('/tmp')
  // Whoever looks at another choice loses nothing.
  await page.getByText('Only you can use this Orlet').click()
  await page.getByText('Runs on this computer').click()
  await button(page, 'Light Orlet').click()
  await button(page, 'Start conversation').click()
  await button(page, 'Create conversation').click()
  await hasFocus(page, name)
}

test('a person creates an agent on this computer, and no word of either is lost', async () => {
  const house = await buildHouse()
  const model = await startModelServer()
  let application = await house.start()
  let { page } = application
  await call(application, 'signIn')

  await createAgent(page, 'Workbench', async () => {
    await choose(page, 'Provider', 'Custom endpoint')
    await page.getByLabel('Custom inference URL').fill(model.endpoint.replace('127.0.0.1', 'localhost'))
    await page.getByLabel('Model identifier').fill('echo')
    await page.keyboard.press('Enter')
    await page.getByLabel('Inference connection').waitFor()
  })
  await page.keyboard.type('First')
  await page.keyboard.press('Enter')
  await eventually(async () => expect(await said(page)).toEqual(['First', 'You said: First']))

  const { pid } = (await call(application, 'localAgents.request', 'hello')) as { pid: number }
  process.kill(pid, 'SIGSTOP')
  await page.keyboard.type('Second')
  await page.keyboard.press('Enter')
  await page.keyboard.type('written on the way')
  await pause(1_500)
  process.kill(pid, 'SIGCONT')
  await eventually(async () =>
    expect(await said(page)).toEqual(['First', 'You said: First', 'Second', 'You said: Second']),
  )
  expect(await box(page, 'Workbench').textContent()).toBe('written on the way')
  expect(model.questions).toHaveLength(2)
  await eventually(async () => {
    const [agent] = (await call(application, 'localAgents.request', 'roster')) as { id: string }[]
    const threads = await call(application, 'localAgents.request', 'threads', { agentId: agent!.id })
    expect(threads).toMatchObject([{ draft: 'written on the way' }])
  })

  await application.quit()
  application = await house.start()
  ;({ page } = application)
  await locals(page).filter({ hasText: 'Workbench' }).click()
  // The first opening since the start, whose code and words are still to come.
  await page.keyboard.type('At once')
  await hasFocus(page, 'Workbench')
  await eventually(async () => expect(await said(page)).toHaveLength(4))
  const written = await box(page, 'Workbench').textContent()
  expect([written!.includes('At once'), written!.replace('At once', '')]).toEqual([true, 'written on the way'])

  // Another one gets a message, and both are called by their names.
  await createAgent(page, 'Scratch', async () => choose(page, 'Inference connection', 'echo'))
  await page.keyboard.type('@Work')
  await page.getByRole('option', { name: 'Workbench' }).waitFor()
  await page.keyboard.press('Enter')
  await page.keyboard.type('Good morning')
  await page.keyboard.press('Enter')
  await page.getByText('Sent to Workbench’s inbox.').waitFor()
  await page.keyboard.press('Control+k')
  await page.keyboard.type('Workbench')
  await page.getByRole('option').first().waitFor()
  await page.keyboard.press('Enter')
  await hasFocus(page, 'Workbench')
  await eventually(async () => expect((await said(page)).join(' ')).toContain('@Workbench Good morning'))
  expect(await page.getByRole('region', { name: 'Conversation with Workbench' }).textContent()).not.toContain('local-')

  await button(page, 'Agent settings').click()
  await button(page, /^Settings/).click()
  await button(page, 'Delete agent').click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Delete agent' }).click()
  await eventually(async () => expect(await locals(page).allTextContents()).toHaveLength(1))
  await button(page, 'Back').click()
  await hasFocus(page, 'Scratch')
})
