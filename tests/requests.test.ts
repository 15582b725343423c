import type { Locator, Page } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import type { Application } from './support/application.ts'
import { buildSharedHouse, call, eventually, type House } from './support/house.ts'

const agentName = 'Second Mate'
let house: House
let application: Application
let page: Page

const openAgent = async (name: string) => {
  await page.getByRole('list', { name: 'Agents' }).getByRole('button').filter({ hasText: name }).click()
  await page.getByRole('heading', { name, level: 1 }).waitFor()
}

beforeAll(async () => {
  house = await buildSharedHouse()
  application = await house.start()
  page = application.page
  await call(application, 'signIn')
  await openAgent(agentName)
})

afterAll(() => house.close())

beforeEach(() => house.service.faults.clear())

const cardOf = (name: string): Locator => page.getByRole('region', { name, exact: true }).last()
const seen = (card: Locator, text: string | RegExp) => card.getByText(text).first().waitFor()
/** Cards above may still be coming, and move what a mouse aims at. */
const press = (card: Locator, name: string) => card.getByRole('button', { name, exact: true }).press('Enter')
const countOf = (request: string) => house.service.requests.counts()[request] ?? 0

const answers = '/responses'

test('an answer whose reply is lost counts once, also after a new start of the page', async () => {
  const { faults, log } = house.service
  const choice = cardOf('When should the fix go out?')
  await choice.getByRole('radio', { name: 'Now' }).press('Space')

  faults.set({
    requests: [
      { on: `POST ${answers}`, do: 'cut-after', times: 1 },
      { on: 'GET /interactions', do: 'answer', status: 503 },
    ],
  })
  await choice.getByRole('button', { name: 'Ship 24.7' }).press('Enter')
  await seen(choice, 'Your answer may already have been saved.')

  await page.reload()
  await openAgent(agentName)
  await press(choice, 'Retry same decision')
  await seen(choice, 'Chose “Now”')
  expect(countOf('request_choice_demo')).toBe(1)
  const keys = log.find(answers).map(({ key }) => key)
  expect(keys).toEqual([keys[0], keys[0]])
})

test('a write that was declined does not pass for an approved one while its reply is lost', async () => {
  const write = cardOf('Guests of the cancelled 1:30 PM sailing')
  house.service.faults.set({ requests: [{ on: `POST ${answers}`, do: 'cut-before', times: 1 }] })
  await press(write, 'Answer in a message')
  await seen(write, 'Your answer may already have been saved.')
  await seen(write, '0 of 4 ticked')
  await seen(write, 'Your answer: Answer in a message')
  await press(write, 'Send again')
  await seen(write, 'Not approved')
})

test('what was filled in is there after a restart, until it is sent', async () => {
  const subject = () => cardOf('A mail to the guests who gave up').getByLabel('Subject')
  const answer = () => page.getByRole('region', { name: 'Ledger needs you' }).getByRole('textbox')
  const firstMessage = () => page.getByRole('textbox', { name: 'First message' })
  const newThread = () => page.getByRole('button', { name: 'New thread from this one' }).click()
  const letter = () => cardOf('What should the summer letter mention?')
  await subject().fill('Written before')
  await letter().getByRole('checkbox', { name: 'Dogs in cabins' }).press('Space')
  await openAgent('Ledger')
  await answer().fill('That of May')
  await newThread()
  await firstMessage().fill('Compare the rates')
  await application.quit()
  application = await house.start()
  page = application.page
  await eventually(async () => expect(await answer().inputValue()).toBe('That of May'))
  await newThread()
  expect(await firstMessage().inputValue()).toBe('Compare the rates')
  await page.keyboard.press('Escape')
  await openAgent(agentName)
  await eventually(async () => expect(await subject().inputValue()).toBe('Written before'))
  await letter().getByRole('checkbox', { name: 'Dogs in cabins', checked: true }).waitFor()
})

test('what the agent changes under the hands of the person is not sent, and typed text stays', async () => {
  const { requests, faults, state } = house.service
  const question = cardOf('Where do the harbour fees go?')
  await question.getByRole('radio', { name: 'Travel' }).press('Space')
  await seen(question, 'selected')
  const form = cardOf('A mail to the guests who gave up')
  await form.getByLabel('Subject').fill('Half a sen')

  const agent = state.organizations[0]!.agents.find(({ name }) => name === agentName)!
  const payloadOf = (id: string) => structuredClone(requests.find(agent, agent.conversations.get('main')!, id)!.payload)
  const fees = payloadOf('request_fees_demo') as { choice: { options: { label: string }[] } }
  fees.choice.options[0]!.label = 'Nowhere'
  requests.change('request_fees_demo', { payload: fees })
  const mail = payloadOf('request_form_demo') as { form: { subheading: string } }
  mail.form.subheading = '213 people by now.'
  requests.change('request_form_demo', { payload: mail })

  await seen(question, 'This question has changed.')
  await seen(question, 'Nothing is selected yet.')
  await seen(form, '213 people by now.')
  expect(await form.getByLabel('Subject').inputValue()).toBe('Half a sen')

  // A press right after a change was meant for what stood there before, and counts for nothing.
  await page.waitForTimeout(500)

  // A refusal keeps the card with everything in it.
  faults.set({ requests: [{ on: `POST ${answers}`, do: 'answer', status: 403, error: 'Not today.', times: 1 }] })
  await press(form, 'Send 212 mails')
  await seen(form, 'Not today.')
  await form.getByLabel('Subject').fill('Half a sentence')
  await press(form, 'Send 212 mails')
  await seen(form, 'Approved: Send 212 mails')
  expect(countOf('request_form_demo')).toBe(1)
})

test('an answer on its way arrives while another conversation is open, and one that was begun is kept', async () => {
  const letter = cardOf('What should the summer letter mention?')
  await letter.getByRole('checkbox', { name: 'Free bikes' }).press('Space')
  house.service.faults.set({ requests: [{ on: `POST ${answers}`, do: 'slow', ms: 1500 }] })
  const confirmation = cardOf('Close May without the 8 open refunds?')
  await press(confirmation, 'Confirm')
  await openAgent('Ledger')
  await eventually(() => expect(countOf('request_confirmation_demo')).toBe(1))
  await openAgent(agentName)
  await seen(confirmation, /Response saved/)
  await seen(letter, 'selected')
})

test('a sign-in to an app goes on in the browser', async () => {
  await press(cardOf('Google Sheets'), 'Connect')
  await eventually(async () =>
    expect(await house.openedAddresses()).toContain(
      'https://connect.quillmar.example/authorize?request=request_connect_demo',
    ),
  )
})
