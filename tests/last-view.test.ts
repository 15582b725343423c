import { expect, test } from 'vitest'
import { buildHouse, call, eventually } from './support/house.ts'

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

  const { page } = await house.start()
  const devTools = await page.context().newCDPSession(page)
  // Else the page may stand before the first letter.
  await devTools.send('Emulation.setCPUThrottlingRate', { rate: 10 })
  await page.evaluate(() => document.querySelector<HTMLElement>('#last-view textarea')!.focus())
  await page.keyboard.insertText('Is the ferry full?')
  await page.keyboard.press('Enter')
  await page.keyboard.insertText('And to')
  expect(await page.locator('#last-view').count()).toBe(1)

  await page.locator('#last-view').waitFor({ state: 'detached' })
  await devTools.send('Emulation.setCPUThrottlingRate', { rate: 1 })
  await page.keyboard.type('morrow?')
  const box = page.getByRole('textbox', { name: 'Message Juniper' })
  await eventually(async () => expect(await box.textContent()).toBe('And tomorrow?'))
  await page.getByRole('region', { name: 'Conversation', exact: true }).getByText('Is the ferry full?').waitFor()
})
