import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { buildHouse, call, eventually, type House } from './support/house.ts'

async function openStudio(house: House): Promise<Page> {
  const application = await house.start()
  await call(application, 'signIn')
  const { page } = application
  await page.getByRole('button', { name: 'Your account' }).click()
  await page.getByRole('menuitem', { name: 'Devices' }).click()
  await page
    .getByRole('navigation', { name: 'Computers' })
    .getByRole('button', { name: /^ada-studio/ })
    .click()
  await page.getByRole('heading', { name: 'ada-studio' }).waitFor()
  return page
}

test('a change whose answer was lost is shown as it is, and a message is delivered once', async () => {
  const house = await buildHouse()
  const { faults, computer, state } = house.service
  const lose = (on: string, how: 'cut-before' | 'cut-after') => faults.set({ requests: [{ on, do: how, times: 1 }] })
  const page = await openStudio(house)
  const dialog = page.getByRole('dialog', { name: 'Devices' })
  const studio = state.organizations[0]!.devices.find(({ name }) => name === 'ada-studio')!

  lose('POST /project_visibility', 'cut-after')
  await dialog.getByRole('switch', { name: 'Show all folders' }).click()
  await dialog.getByText('All folders are available').waitFor()
  await eventually(() => expect(studio.project_visibility.mode).toBe('all'))
  lose('POST /project_visibility', 'cut-before')
  await dialog.getByRole('switch', { name: 'Show all folders' }).click()
  const tryAgain = dialog.getByRole('button', { name: 'Try again' })
  await tryAgain.waitFor()
  // Somebody else was faster, so the old version is refused by now.
  const folders = [...(studio.project_visibility.folders as string[]), '/srv/tides']
  Object.assign(studio.project_visibility, { version: studio.project_visibility.version + 1, folders })
  await tryAgain.click()
  await dialog.getByText('This setting changed. Reload it and try again.').waitFor()
  await tryAgain.click()
  await tryAgain.waitFor({ state: 'detached' })
  expect(studio.project_visibility).toMatchObject({ mode: 'selected', folders })

  lose('POST /control_delivery_policy', 'cut-after')
  const restriction = dialog.getByRole('switch', { name: 'Restrict incoming Control messages' })
  await restriction.click()
  await dialog.getByText(/Check the saved setting/).waitFor()
  expect(await restriction.getAttribute('aria-checked')).toBe('false')

  await dialog.getByRole('button', { name: 'Review messages' }).click()
  const thread = dialog.getByRole('region', { name: 'Port the ticket printer' })
  await thread.getByRole('button', { name: 'Incoming messages' }).click()
  const sheet = page.getByRole('dialog', { name: 'Incoming messages' })
  const approve = sheet.getByRole('button', { name: 'Approve message' }).first()
  const approved = sheet.getByText('Approved', { exact: true })
  lose('PUT /deliveries', 'cut-after')
  await approve.click()
  await sheet.getByRole('button', { name: 'Check receipt' }).click()
  await eventually(async () => expect(await approved.count()).toBe(1))
  for (const how of ['cut-before', 'cut-after'] as const) {
    lose('PUT /deliveries', how)
    await approve.click()
    await sheet.getByRole('button', { name: 'Retry same decision' }).click()
    await sheet.getByRole('button', { name: 'Retry same decision' }).waitFor({ state: 'detached' })
  }
  await eventually(async () => expect(await approved.count()).toBe(3))
  const delivered = computer.threads
    .find(({ id }) => id === 'local_printer')!
    .messages.filter(({ id }) => id.startsWith('delivery_'))
  expect(delivered.map(({ id }) => id)).toEqual(['delivery_push', 'delivery_margins', 'delivery_secret'])
  await page.keyboard.press('Escape')
  await thread.waitFor({ state: 'detached' })
  await dialog.getByRole('button', { name: 'Refresh', exact: true }).waitFor()
})

test('by keyboard alone, a computer is renamed, given to agents and removed, and the focus stays there', async () => {
  const house = await buildHouse()
  const page = await openStudio(house)
  const dialog = page.getByRole('dialog', { name: 'Devices' })
  const choose = async (button: string, item: string) => {
    await dialog.getByRole('button', { name: button }).focus()
    await page.keyboard.press('Enter')
    await page.getByRole('menuitem', { name: item }).focus()
    await page.keyboard.press('Enter')
  }
  const isFocused = (name: string) =>
    eventually(async () =>
      expect(
        await dialog.getByRole('button', { name, exact: true }).evaluate((button) => button === document.activeElement),
      ).toBe(true),
    )
  const isInside = () =>
    eventually(async () =>
      expect(
        await dialog.evaluate((element) => element !== document.activeElement && element.matches(':focus-within')),
      ).toBe(true),
    )

  await choose('Actions for ada-studio', 'Rename')
  const name = dialog.getByRole('textbox', { name: 'Computer name' })
  await name.waitFor()
  await page.keyboard.press('Escape')
  await isFocused('Actions for ada-studio')
  await choose('Actions for ada-studio', 'Rename')
  await name.waitFor()
  await page.keyboard.press('ControlOrMeta+a')
  await page.keyboard.type('Studio')
  await page.keyboard.press('Enter')
  await isFocused('Actions for Studio')

  await choose('Allow agent', 'Allow all')
  // Nobody is left to allow, and the button goes.
  await dialog.getByRole('button', { name: 'Allow agent' }).waitFor({ state: 'detached' })
  await isInside()
  await choose('Edit access for Ledger', 'Remove access')
  await dialog.getByRole('button', { name: 'Edit access for Ledger' }).waitFor({ state: 'detached' })
  await isInside()
  await dialog.getByRole('button', { name: 'Remove /home/ada/work/seat-map' }).focus()
  await page.keyboard.press('Enter')
  await dialog.getByText('/home/ada/work/seat-map').waitFor({ state: 'detached' })
  await isInside()

  await choose('Actions for Studio', 'Remove computer…')
  const question = page.getByRole('alertdialog')
  await question.waitFor()
  await page.keyboard.press('Escape')
  await isFocused('Actions for Studio')
  await choose('Actions for Studio', 'Remove computer…')
  await question.getByRole('button', { name: 'Remove computer' }).focus()
  await page.keyboard.press('Enter')
  await question.waitFor({ state: 'detached' })
  await isFocused('Refresh computers')
  await page.keyboard.press('Escape')
  await dialog.waitFor({ state: 'detached' })
})
