import { expect, test } from 'vitest'
import { buildHouse, call, eventually, type House } from './support/house.ts'

/** Starts the application and slows it down while its last view still stands in for the page, with the focus in its box. */
async function startInLastView(house: House) {
  for (;;) {
    const application = await house.start()
    const { page } = application
    const devTools = await page.context().newCDPSession(page)
    await devTools.send('Emulation.setCPUThrottlingRate', { rate: 10 })
    const isCaught = await page.evaluate(() => {
      const box = document.querySelector<HTMLElement>('#last-view textarea')
      box?.focus()
      return box !== null
    })
    if (isCaught) return { page, devTools }
    // The page was quicker.
    await application.quit()
  }
}

test('what is written before the page stands is sent, and goes on in the message box', async () => {
  const house = await buildHouse()
  const first = await house.start()
  await call(first, 'signIn')
  await first.page.getByRole('textbox', { name: 'Message Juniper' }).waitFor()
  // It is kept from then on.
  await first.page.waitForFunction(() =>
    performance.getEntriesByType('resource').some(({ name }) => name.includes('keep-last-view')),
  )
  await first.page.waitForLoadState('networkidle')
  await first.quit()

  const { page, devTools } = await startInLastView(house)
  await page.keyboard.insertText('Is the ferry full?')
  await page.keyboard.press('Enter')
  await page.keyboard.insertText('And to')
  await page.locator('#last-view').waitFor({ state: 'detached' })
  await devTools.send('Emulation.setCPUThrottlingRate', { rate: 1 })
  await page.keyboard.type('morrow?')
  const box = page.getByRole('textbox', { name: 'Message Juniper' })
  await eventually(async () => expect(await box.textContent()).toBe('And tomorrow?'))
  await page.getByRole('region', { name: 'Conversation', exact: true }).getByText('Is the ferry full?').waitFor()
})
