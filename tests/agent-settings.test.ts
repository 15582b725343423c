import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { Application } from './support/application.ts'
import { buildHouse, buildSharedHouse, call, eventually, type House } from './support/house.ts'

const sidePanel = () => page.getByRole('complementary')

let house: House
let application: Application
let page: Page

/** For all tests that need no start of their own. */
beforeAll(async () => {
  house = await buildSharedHouse({ pace: { deltaMs: 1, work: 0.1 } })
  application = await house.start()
  page = application.page
  await call(application, 'signIn')
})

afterAll(() => house.close())

async function openSetup(agent: string, view: string | RegExp): Promise<void> {
  await page.getByRole('list', { name: 'Agents' }).getByRole('button').filter({ hasText: agent }).first().click()
  await page.getByRole('heading', { name: agent, level: 1 }).waitFor()
  await page.getByRole('button', { name: 'Setup', exact: true }).click()
  await sidePanel().getByRole('button', { name: view }).click()
}

test('an agent whose creation was not answered is there once, also after a restart', async () => {
  const house = await buildHouse()
  const first = await house.start()
  await call(first, 'signIn')
  await first.page.getByRole('button', { name: 'New Orlet' }).click()
  await first.page.getByRole('textbox', { name: 'Name' }).fill('Harbour Watch')
  house.service.faults.set({ requests: [{ on: 'POST /agents$', do: 'cut-after', times: 1 }] })
  await first.page.getByRole('button', { name: 'Light Orlet' }).click()
  await first.page.getByText('We couldn’t confirm your Orlet was created.').waitFor()
  await first.quit()

  const { page } = await house.start()
  await page.getByRole('button', { name: 'New Orlet' }).click()
  expect(await page.getByRole('textbox', { name: 'Name' }).inputValue()).toBe('Harbour Watch')
  await page.getByRole('button', { name: 'Retry' }).click()
  await page.getByRole('heading', { name: 'Harbour Watch', level: 1 }).waitFor()
  const made = house.service.state.organizations[0]!.agents.filter(({ name }) => name === 'Harbour Watch')
  expect(made).toHaveLength(1)

  // The next one begins with an empty form.
  await page.getByRole('button', { name: 'New Orlet' }).click()
  expect(await page.getByRole('textbox', { name: 'Name' }).inputValue()).toBe('')
})

test('an avatar whose change was not answered is changed once more under the same key', async () => {
  const agent = house.service.state.organizations[0]!.agents.find(({ name }) => name === 'Moss')!
  await openSetup('Moss', /^Avatar$/)
  await sidePanel().getByRole('radio', { name: 'Ghost' }).click()
  await sidePanel().getByRole('radiogroup', { name: 'Colour' }).getByRole('radio', { name: 'Auto' }).click()
  house.service.faults.set({ requests: [{ on: 'POST /avatar/generate', do: 'cut-after', times: 1 }] })
  const save = sidePanel().getByRole('button', { name: 'Save' })
  await save.click()
  await sidePanel().getByRole('alert').waitFor()
  // Somebody else was faster than the second try, and keeps what they chose.
  agent.avatar = { shape: 'star' }
  await save.click()
  await sidePanel().getByRole('radio', { name: 'Star', checked: true }).waitFor()
  expect(agent.avatar).toEqual({ shape: 'star' })
})

test('two people who change the same instructions lose nothing', async () => {
  const agent = house.service.state.organizations[0]!.agents.find(({ name }) => name === 'Ledger')!
  await openSetup('Ledger', 'Instructions')
  const field = sidePanel().getByRole('textbox', { name: 'Instructions' })
  await field.fill('Match every refund to a bank line')

  agent.instructions = 'Ask before you pay'
  agent.settingsVersion += 1
  await sidePanel().getByRole('button', { name: 'Save' }).click()
  await sidePanel().getByText('Ask before you pay').waitFor()
  expect(await field.inputValue()).toBe('Match every refund to a bank line')
  expect(agent.instructions).toBe('Ask before you pay')

  await field.fill('Match every refund to a bank line. Ask before you pay.')
  await sidePanel().getByRole('button', { name: 'Save' }).click()
  await sidePanel().getByText('Saved', { exact: true }).waitFor()
  expect(agent.instructions).toBe('Match every refund to a bank line. Ask before you pay.')
})

test('who manages an agent makes it private; to others it offers no change', async () => {
  const panel = sidePanel()
  const remove = panel.getByRole('button', { name: 'Delete agent' })
  const rename = panel.getByRole('button', { name: 'Rename', exact: true })
  const back = panel.getByRole('button', { name: 'Back to Setup' })
  await openSetup('Front Desk', 'Name and avatar')
  await rename.waitFor()
  await back.click()
  await remove.waitFor()
  await panel.getByRole('button', { name: 'Who can use it' }).click()
  await panel.getByRole('switch', { name: 'Share with team' }).click()
  await panel.getByText('Only you and people you grant access can use it.').waitFor()
  const { agents } = house.service.state.organizations[0]!
  expect(agents.find(({ name }) => name === 'Front Desk')?.visibility).toBe('private')

  await openSetup('Papertrail', 'Name and avatar')
  await panel.getByText('Only this agent’s managers can rename it.').waitFor()
  expect(await rename.count()).toBe(0)
  await back.click()
  await panel.getByText('Papertrail').first().waitFor()
  expect(await remove.count()).toBe(0)
})

test('a secret is replaced once, and only by another one', async () => {
  await openSetup('Ledger', 'Secrets')
  const value = sidePanel().getByLabel('Secret value')
  const save = sidePanel().getByRole('button', { name: 'Save secret' })
  await sidePanel().getByRole('button', { name: 'Replace NPM_TOKEN' }).click()
  expect(await save.isDisabled()).toBe(true)
  await value.fill('new')
  house.service.faults.set({
    requests: [{ on: 'PATCH /environment', do: 'answer', status: 500, error: 'Busy.', times: 1 }],
  })
  await save.click()
  await sidePanel().getByText('Busy.').waitFor()
  await save.click()
  await sidePanel().getByText('Secret saved').waitFor()
  await value.waitFor({ state: 'detached' })
})

test('an agent whose new machine was not confirmed shows the environment that it has there', async () => {
  const path = '/api/v1/organizations/org_tern/sandbox_integrations'
  const account = { name: 'Harbour', provider: 'namespace', credentials: { api_key: 'key' }, configuration: {} }
  await call(application, 'request', { path, method: 'POST', body: JSON.stringify(account) })
  await openSetup('Juniper', 'Computer')
  await sidePanel().getByRole('combobox', { name: 'Machine profile' }).click()
  await page.getByRole('option', { name: 'Harbour' }).click()
  house.service.faults.set({ requests: [{ on: 'PUT /sandbox', do: 'cut-after', times: 1 }] })
  await sidePanel().getByRole('button', { name: 'Save machine profile' }).click()
  await sidePanel().getByText('This Mac has a separate workspace').waitFor()
})

test('from a personal plan to a model of the service, the next message carries the picked model', async () => {
  await page.getByRole('list', { name: 'Agents' }).getByRole('button').filter({ hasText: 'Moss' }).first().click()
  const picker = page.getByRole('button', { name: /Model and reasoning/ })
  const panel = page.getByRole('dialog', { name: 'Model' })
  await picker.click()
  await panel.getByRole('button', { name: /^Claude/ }).click()
  await panel.getByRole('button', { name: 'Opus 4.5' }).click()
  await page.getByRole('button', { name: /^Claude plan Opus/ }).waitFor()

  await picker.click()
  await panel.getByRole('button', { name: /^Quillmar/ }).click()
  await panel.getByRole('button', { name: 'GPT-5' }).click()
  await page.getByRole('button', { name: /^Model and reasoning: GPT-5/ }).waitFor()
  await page.getByRole('textbox', { name: 'Message Moss' }).fill('Hello')
  await page.keyboard.press('Enter')
  await eventually(() => {
    const [sent] = house.service.log.find('POST /inputs')
    expect(JSON.parse(sent?.body ?? '{}')).toMatchObject({ model_policy: { provider: 'openai', model: 'standard' } })
  })
})

test('a plan whose saving was not answered is there once', async () => {
  await openSetup('Ledger', /^Model/)
  await sidePanel().getByRole('button', { name: 'Manage plans' }).click()
  const dialog = page.getByRole('dialog', { name: 'Subscriptions' })
  await dialog.getByRole('button', { name: 'Add account' }).click()
  await dialog.getByLabel('Subscription token').fill('sk-ant-tern')
  house.service.faults.set({ requests: [{ on: 'POST /model_subscription_accounts', do: 'cut-after', times: 1 }] })
  await dialog.getByRole('button', { name: 'Save Claude subscription' }).click()
  await dialog.getByRole('radio', { name: /^Claude/ }).waitFor()
  await page.keyboard.press('Escape')
  await dialog.waitFor({ state: 'detached' })
})

test('a message to a coding agent is sent again under its own key', async () => {
  await openSetup('Ledger', 'Control')
  const panel = sidePanel()
  await panel.getByRole('button', { name: 'Open thread Fix the seat map' }).click()
  await panel.getByText('The decks are swapped since May.').waitFor()
  await panel.getByRole('button', { name: 'Back to Control' }).click()
  await panel.getByRole('button', { name: 'Message Fix the seat map' }).click()
  await panel.getByRole('textbox').fill('Which deck?')
  house.service.faults.set({ requests: [{ on: 'POST /relay/operations', do: 'cut-after', times: 1 }] })
  await panel.getByRole('button', { name: 'Send message' }).click()
  await panel.getByText('Delivery is unconfirmed.').waitFor()

  await application.quit()
  application = await house.start()
  page = application.page
  await openSetup('Ledger', 'Control')
  await sidePanel().getByRole('button', { name: 'Message Fix the seat map' }).click()
  await sidePanel().getByRole('button', { name: 'Check delivery' }).click()
  await sidePanel().getByText('Which deck?').waitFor()
  const bodies = house.service.log.find('POST /relay/operations').map(({ body }) => body)
  expect(bodies).toHaveLength(2)
  expect(bodies[1]).toBe(bodies[0])
})

test('what was decided just before leaving is carried out', async () => {
  const { log, faults, state } = house.service
  const juniper = state.organizations[0]!.agents.find(({ name }) => name === 'Juniper')!
  const agents = page.getByRole('list', { name: 'Agents' }).getByRole('button')
  faults.set({
    requests: [
      { on: 'POST /integrations', do: 'slow', ms: 1000 },
      { on: 'POST /subscriptions', do: 'slow', ms: 1000 },
    ],
  })
  await openSetup('Juniper', 'Integrations')
  await sidePanel()
    .getByRole('switch', { name: /use GitHub/ })
    .click()
  await agents.filter({ hasText: 'Moss' }).first().click()
  await eventually(() => expect(juniper.connections.get('agent_connection_github')?.enabled).toBe(false))

  log.clear()
  await page.getByRole('button', { name: /Model and reasoning/ }).click()
  const picker = page.getByRole('dialog', { name: 'Model' })
  await picker.getByRole('button', { name: /^Claude/ }).click()
  await picker.getByRole('button', { name: 'Opus 4.5' }).click()
  await agents.filter({ hasText: 'Ledger' }).first().click()
  await eventually(() => expect(log.find('POST /subscriptions')).toMatchObject([{ status: 200 }]))
})

test('a sandbox whose reset was not answered is reset again only after another yes', async () => {
  await openSetup('Ledger', 'Computer')
  await sidePanel().getByRole('button', { name: 'Reset sandbox' }).click()
  const question = page.getByRole('alertdialog', { name: 'Reset sandbox to defaults?' })
  const reset = question.getByRole('button', { name: 'Delete files and reset' })
  await question.getByRole('checkbox').click()
  const unread = { on: 'GET /runtime$', do: 'cut-before' } as const
  house.service.faults.set({ requests: [{ on: 'POST /runtime/reset', do: 'cut-after', times: 1 }, unread] })
  await reset.click()
  await question.getByRole('alert').waitFor()
  house.service.faults.clear()
  await reset.click()
  await question.getByText('It may have been reset already.').waitFor()
  await reset.click()
  await question.getByText('Confirm first').waitFor()
  expect(house.service.log.find('POST /runtime/reset')).toMatchObject([{}, { status: 409 }])
  await question.getByRole('button', { name: 'Cancel' }).click()
})

test('whoever deletes an agent in its Setup writes on to the next one, also when no answer came', async () => {
  await openSetup('Front Desk', 'Name and avatar')
  await sidePanel().getByRole('button', { name: 'Back to Setup' }).click()
  await sidePanel().getByRole('button', { name: 'Delete agent' }).click()
  house.service.faults.set({ requests: [{ on: 'DELETE /agents', do: 'cut-after', times: 1 }] })
  await page.getByRole('alertdialog').getByRole('button', { name: 'Delete agent' }).click()
  await page
    .getByRole('textbox', { name: /^Message/ })
    .and(page.locator(':focus'))
    .waitFor()
})
