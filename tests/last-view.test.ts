import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { connectDevTools } from '#platform/devtools/connection.ts'
import { webSocketLink } from '#platform/devtools/websocket.ts'
import type { Application } from './support/application.ts'
import { buildHouse, call, eventually, type House } from './support/house.ts'

/** From then on the page keeps its view when it is left. */
async function standing(page: Page) {
  await page.getByRole('textbox', { name: 'Message Juniper' }).waitFor()
  await page.waitForFunction(() =>
    performance.getEntriesByType('resource').some(({ name }) => name.includes('keep-last-view')),
  )
  await page.waitForLoadState('networkidle')
}

async function signIn(application: Application) {
  await call(application, 'signIn')
  await standing(application.page)
}

/** Keeps the page's scripts from coming as soon as its last view is there, unless they were quicker. */
async function stopAtLastView(address: string, corePid: number): Promise<void> {
  const connection = connectDevTools(await webSocketLink(address))
  const { browser } = connection
  const { targetInfos } = await browser.send<{ targetInfos: { targetId: string; type: string }[] }>('Target.getTargets')
  const { targetId } = targetInfos.find(({ type }) => type === 'page')!
  const { sessionId } = await browser.send<{ sessionId: string }>('Target.attachToTarget', { targetId, flatten: true })
  const expression = `document.activeElement?.matches('#last-view textarea')
    || (!document.querySelector('#last-view') && document.querySelector('#root')?.hasChildNodes())`
  let isClosed = false
  connection.onClosed(() => (isClosed = true))
  for (let isOver = false; !isOver;) {
    if (isClosed) throw new Error('The browser ended before its page stood.')
    // The page is loaded meanwhile, which ends the question.
    const answer = await connection
      .session(sessionId)
      .send<{ result: { value?: boolean } }>('Runtime.evaluate', { expression })
      .catch(() => null)
    isOver = answer?.result.value ?? false
  }
  process.kill(corePid, 'SIGSTOP')
  connection.close()
}

/** Starts the application and stops it while its last view still stands in for the page. Its box has the focus. */
async function startInLastView(house: House) {
  for (let start = 0; start < 10; start++) {
    const application = await house.start({ beforeAttach: stopAtLastView })
    const { page, corePid } = application
    const isCaught = await page.evaluate(() => document.activeElement?.matches('#last-view textarea'))
    const pageStands = async () => {
      // What is typed while it takes over comes at many moments then.
      const devTools = await page.context().newCDPSession(page)
      await devTools.send('Emulation.setCPUThrottlingRate', { rate: 4 })
      process.kill(corePid, 'SIGCONT')
      await page.locator('#last-view').waitFor({ state: 'detached' })
      await devTools.send('Emulation.setCPUThrottlingRate', { rate: 1 })
    }
    if (isCaught) return { page, pageStands }
    // The page was quicker, or it was left before it kept anything.
    process.kill(corePid, 'SIGCONT')
    await standing(page)
    await application.quit()
  }
  throw new Error('No start has shown the last view.')
}

test('what is written before the page stands is sent, and goes on in the message box', async () => {
  const house = await buildHouse()
  const first = await house.start()
  await signIn(first)
  await first.quit()

  const { page, pageStands } = await startInLastView(house)
  await page.keyboard.insertText('Is the ferry full?')
  await page.keyboard.press('Enter')
  await page.keyboard.insertText('And the last one?')
  await page.keyboard.press('Enter')
  await page.keyboard.insertText('And to')
  await pageStands()
  await page.keyboard.type('morrow?')
  const box = page.getByRole('textbox', { name: 'Message Juniper' })
  await eventually(async () => expect(await box.innerText()).toBe('And the last one?\nAnd tomorrow?'))
  await page.getByRole('region', { name: 'Conversation', exact: true }).getByText('Is the ferry full?').waitFor()
})

test('a draft that is changed early keeps its mention, and is neither repeated nor sent to whom is pressed next', async () => {
  const house = await buildHouse()
  const first = await house.start()
  await signIn(first)
  await first.page.getByRole('textbox', { name: 'Message Juniper' }).click()
  await first.page.keyboard.insertText('Ask @front-desk about pier 2')
  // The mention has become a name.
  await first.page.getByRole('textbox', { name: 'Message Juniper' }).getByText('Front Desk').waitFor()
  const row = first.page.getByRole('list', { name: 'Agents' }).getByRole('button', { name: 'Ledger' }).first()
  const { x, y } = (await row.boundingBox())!
  await first.quit()

  const { page, pageStands } = await startInLastView(house)
  await page.keyboard.press('Control+End')
  await page.keyboard.press('Backspace')
  await page.keyboard.insertText('4')
  await page.keyboard.press('Enter')
  await page.mouse.click(x + 20, y + 20)
  await pageStands()

  expect(await page.getByRole('textbox', { name: 'Message Ledger' }).textContent()).toBe('')
  const sent = () => house.service.log.find('POST /inputs').map(({ path, body }) => [path, JSON.parse(body!).text])
  await eventually(() =>
    expect(sent()).toEqual([[expect.stringContaining('agent_juniper'), 'Ask @front-desk about pier 4']]),
  )
})

test('what is typed for the command menu before the page stands goes there, and the draft stays', async () => {
  const house = await buildHouse()
  const first = await house.start()
  await signIn(first)
  await first.page.getByRole('textbox', { name: 'Message Juniper' }).click()
  await first.page.keyboard.insertText('Please delete ')
  await first.quit()

  const { page, pageStands } = await startInLastView(house)
  await page.keyboard.type('pier')
  await page.keyboard.press('Control+K')
  await page.keyboard.type('ledg')
  await pageStands()
  await page.keyboard.type('er')
  await page.keyboard.press('Enter')
  await page.getByRole('textbox', { name: 'Message Ledger' }).waitFor()
  await page.keyboard.press('Control+K')
  await page.keyboard.type('juniper')
  await page.keyboard.press('Enter')
  const box = page.getByRole('textbox', { name: 'Message Juniper' })
  await eventually(async () => expect(await box.textContent()).toBe('Please delete pier'))
  expect(house.service.log.find('POST /inputs')).toEqual([])
})
