import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { publishDocument } from '../service/workspace.ts'
import type { Application } from './support/application.ts'
import { buildHouse, call, eventually, type House } from './support/house.ts'

const agent = (page: Page, name: string) =>
  page.getByRole('list', { name: 'Agents' }).getByRole('button').filter({ hasText: name })
const textOf = (page: Page) => page.getByRole('textbox', { name: 'Document' })
const documentOf = (house: House) => house.service.state.organizations[0]!.documents[0]!
const saves = (house: House) => house.service.log.find('PUT /draft')

async function openStormPage(page: Page) {
  await page.getByRole('link', { name: 'The storm page' }).click()
  await textOf(page).getByText('Night guests').waitFor()
  await eventually(async () => expect(await textOf(page).getAttribute('contenteditable')).toBe('true'))
}

async function openStormDays(application: Application) {
  const { page } = application
  await call(application, 'signIn')
  await agent(page, 'Moss').click()
  await openStormPage(page)
}

async function buildDocumentHouse(): Promise<House> {
  const house = await buildHouse()
  const moss = house.service.state.organizations[0]!.agents.find(({ name }) => name === 'Moss')!
  const { messages } = moss.conversations.get('main')!
  const text = `[The storm page](${house.origin}/tern/artefacts/storm-days) is ready.`
  messages.push({ ...messages.at(-1)!, id: 'msg_storm', text })
  return house
}

test('a person and an agent write one document', async () => {
  const house = await buildDocumentHouse()
  const application = await house.start()
  const { page } = application
  await call(application, 'signIn')
  await agent(page, 'Moss').click()
  await page.getByRole('button', { name: 'Toggle workspace for Moss' }).click()
  const panel = page.locator('#desktop-agent-side-panel')
  await panel.waitFor()
  await page.getByRole('button', { name: 'Open browser' }).click()
  await panel.waitFor({ state: 'detached' })
  await openStormPage(page)
  // It does not keep to the width of what it replaces.
  expect((await panel.boundingBox())!.width).toBeGreaterThan(450)
  const document = documentOf(house)
  const [before] = document.versions.slice(-1)

  await textOf(page).getByText('Don’t promise').click()
  await page.keyboard.press('Control+Home')
  await page.keyboard.type('Hello. ')
  await page.keyboard.press('Control+s')
  await eventually(() => expect(document.draft?.content).toBe(`Hello. ${before!.content}`))
  expect(saves(house)).toHaveLength(1)

  // The person sees the agent write, and cannot undo what they did not do.
  publishDocument(document, `${document.draft!.content}\nMoss was here.\n`)
  await textOf(page).getByText('Moss was here.').waitFor()
  await eventually(async () => expect(await textOf(page).getAttribute('contenteditable')).toBe('true'))
  await textOf(page).getByText('Moss was here.').click()
  await page.keyboard.press('Control+z')
  await page.keyboard.press('End')

  // A new version comes while the person writes: neither text is lost.
  house.service.faults.set({ requests: [{ on: 'PUT /draft', do: 'slow', ms: 5000, times: 1 }] })
  await page.keyboard.type(' So was Ada.')
  publishDocument(document, 'Everything is new.\n')
  await page.getByText('Moss changed this document while your edits were saving.').waitFor()
  await eventually(() => expect(document.draft?.content).toContain('Moss was here. So was Ada.'))
  await page.getByRole('button', { name: 'Discard mine and show theirs' }).click()
  await eventually(() => expect(document.draft?.content).toBe('Everything is new.\n'))
  expect(await textOf(page).textContent()).toBe('Everything is new.')

  // What takes the place of the document waits until that is saved.
  await textOf(page).click()
  await page.keyboard.type('Or old. ')
  await page.getByRole('button', { name: 'Open browser' }).click()
  await page.getByRole('complementary', { name: 'Browser' }).waitFor()
  expect(document.draft?.content).toContain('Or old.')
})

test('text that cannot be saved stays, until it is saved or given up', async () => {
  const house = await buildDocumentHouse()
  const desktop = await house.openDesktop()
  let application = await house.start({ desktop })
  let { page } = application
  await openStormDays(application)
  house.service.faults.set({ unreachable: true })
  await textOf(page).getByText('Night guests').click()
  await page.keyboard.type('Offline')
  await page.getByRole('alert').filter({ hasText: 'Could not reach Quillmar.' }).waitFor()
  house.service.faults.clear()
  await eventually(() => expect(documentOf(house).draft?.content).toContain('Offline'))

  house.service.faults.set({ requests: [{ on: 'PUT /draft', do: 'answer', status: 500, error: 'Out of order.' }] })
  await textOf(page).getByText('Night guests').click()
  await page.keyboard.type('Unsaved')
  await page.getByRole('alert').filter({ hasText: 'Out of order.' }).waitFor()

  await agent(page, 'Ledger').click()
  await page.getByRole('heading', { name: 'Ledger', level: 1 }).waitFor()
  await agent(page, 'Moss').click()
  await textOf(page).getByText('Unsaved').waitFor()
  await page.getByRole('button', { name: 'Toggle workspace for Moss' }).click()
  await page.getByText('Close without saving?').waitFor()
  await page.getByRole('button', { name: 'Keep editing' }).click()

  house.service.faults.clear()
  await page.keyboard.press('Control+s')
  await eventually(() => expect(documentOf(house).draft?.content).toContain('Unsaved'))
  await page.getByRole('alert').filter({ hasText: 'Out of order.' }).waitFor({ state: 'detached' })

  // From here on there is no answer at all.
  house.service.faults.set({ requests: [{ on: 'PUT /draft', do: 'hold' }] })
  await textOf(page).getByText('Night guests').click()
  await page.keyboard.type('Unanswered')
  // Playwright would answer the browser's own question with a yes, now and then before the application has its say.
  page.on('dialog', () => undefined)
  await desktop.act('key', 'alt+F4')
  const question = page.getByRole('alertdialog', { name: 'Close without saving?' })
  await question.getByRole('button', { name: 'Keep editing' }).click()
  await question.waitFor({ state: 'detached' })
  expect(await textOf(page).textContent()).toContain('Unanswered')

  await application.kill()
  application = await house.start({ desktop })
  ;({ page } = application)
  await openStormPage(page)
  expect(await textOf(page).textContent()).toContain('Unanswered')

  const close = async () => {
    const ended = new Promise((resolve) => application.process.once('exit', resolve))
    await desktop.act('key', 'alt+F4')
    return ended
  }
  house.service.faults.clear()
  await close()
  expect(documentOf(house).draft?.content).toContain('Unanswered')

  application = await house.start({ desktop })
  ;({ page } = application)
  await openStormPage(page)
  house.service.faults.set({ requests: [{ on: 'PUT /draft', do: 'answer', status: 500, error: 'Out of order.' }] })
  await textOf(page).getByText('Night guests').click()
  await page.keyboard.type('Given up')
  await page.getByRole('alert').filter({ hasText: 'Out of order.' }).waitFor()
  page.on('dialog', () => undefined)
  const ended = close()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Discard' }).click()
  await ended
  application = await house.start({ desktop })
  await openStormPage(application.page)
  expect(await textOf(application.page).textContent()).not.toContain('Given up')
})
