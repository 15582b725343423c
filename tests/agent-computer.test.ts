import type { Locator, Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { Application } from './support/application.ts'
import { type ComputerPages, watchPages } from './support/computer-pages.ts'
import { buildSharedHouse, call, eventually, type House } from './support/house.ts'

let house: House
let application: Application
let page: Page
let surface: Locator
let pages: ComputerPages

beforeAll(async () => {
  house = await buildSharedHouse()
  application = await house.start()
  ;({ page } = application)
  await call(application, 'signIn')
  await page.setViewportSize({ width: 1600, height: 1000 })
  await page.getByRole('list', { name: 'Agents' }).getByRole('button').filter({ hasText: 'Juniper' }).click()
  await page.getByRole('button', { name: 'Open browser' }).click()
  await page.getByRole('tab').filter({ hasText: 'Remote' }).first().click()
  surface = page.getByRole('img', { name: 'Remote page' })
  await surface.waitFor()
  const agent = house.service.state.organizations[0]!.agents.find(({ name }) => name === 'Juniper')!
  pages = await watchPages(house.service.computers.hostOf(agent.id)!)
})

afterAll(() => house.close())

/** Writes down every key that goes down and comes up again. */
const keyLog = `<body style="margin:0"><textarea autofocus style="display:block;width:100%;height:100vh"></textarea><script>
  var held = new Set, log = []
  addEventListener('keydown', (event) => { held.add(event.code); log.push(event.key) })
  addEventListener('keyup', (event) => held.delete(event.code))
</script>`

const showTab = (title: string) => page.getByRole('tab').filter({ hasText: title }).last().click()

test('a click lands where the eye sees the button, and no key stays down', async () => {
  const { read } = await pages.open(keyLog)
  await showTab('Test')
  await eventually(async () => expect(await read('document.activeElement.tagName')).toBe('TEXTAREA'))
  await surface.click({ position: { x: 200, y: 100 } })
  await page.keyboard.type('Berth 6')
  await eventually(async () => expect(await read('document.activeElement.value')).toBe('Berth 6'))

  // A dead key goes down as something unknown, and comes up as itself.
  const keyboard = await page.context().newCDPSession(page)
  await keyboard.send('Input.dispatchKeyEvent', {
    ...{ type: 'rawKeyDown', windowsVirtualKeyCode: 229, key: 'Process', code: 'BracketLeft' },
  })
  await keyboard.send('Input.imeSetComposition', { text: 'ê', selectionStart: 1, selectionEnd: 1 })
  await keyboard.send('Input.insertText', { text: 'ê' })
  await keyboard.send('Input.dispatchKeyEvent', {
    ...{ type: 'keyUp', windowsVirtualKeyCode: 219, key: 'Dead', code: 'BracketLeft' },
  })
  await eventually(async () => expect(await read('[document.activeElement.value, held.size]')).toEqual(['Berth 6ê', 0]))
  await page.keyboard.press('Backspace')

  await page.keyboard.press('Control+A')
  // On a Russian keyboard the X is another letter.
  const cut = { key: 'ч', code: 'KeyX', windowsVirtualKeyCode: 88, modifiers: 2 }
  await keyboard.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...cut })
  await keyboard.send('Input.dispatchKeyEvent', { type: 'keyUp', ...cut })
  await eventually(async () => expect(await read('document.activeElement.value')).toBe(''))
  await page.keyboard.down('Control')
  await page.keyboard.press('v')
  await page.keyboard.press('v')
  await page.keyboard.down('Shift')
  // Somebody writes to the agent with the keys still held.
  await page.getByRole('group', { name: 'Message composer' }).getByRole('textbox').focus()
  await eventually(async () =>
    expect(await read('[document.activeElement.value, held.size]')).toEqual(['Berth 6Berth 6', 0]),
  )
  await page.keyboard.up('Shift')
  await page.keyboard.up('Control')
})

test('a list of the page opens in the window, since no picture holds it', async () => {
  const { read, leave } = await pages.open('<select style="width:200px;height:60px"><option>Berth 6<option>Berth 7')
  await showTab('Test')
  await eventually(async () => expect(await read('document.hasFocus()')).toBe(true))
  await surface.click({ position: { x: 100, y: 40 } })
  await page.locator('canvas + select').waitFor()
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
  await eventually(async () => expect(await read('document.activeElement.value')).toBe('Berth 7'))
  await leave()
})

test('the whole desktop shows the same tabs, and lets go of its keys', async () => {
  const { read, leave } = await pages.open(keyLog)
  await showTab('Test')
  await page.getByRole('button', { name: 'Full desktop' }).click()
  await page.getByText('You have control').waitFor()
  const screen = page.getByRole('application', { name: 'Full desktop' }).locator('canvas')
  const titles = (await pages.call('Target.getTargets')).targetInfos.filter(({ type }) => type === 'page').length
  expect(titles).toBeGreaterThan(1)
  await screen.click({ position: { x: 300, y: 200 } })
  await page.keyboard.type('Quay')
  await eventually(async () => expect(await read('document.activeElement.value')).toBe('Quay'))
  await page.keyboard.down('Shift')
  await eventually(async () => expect(await read('held.size')).toBe(1))
  await page.getByRole('group', { name: 'Message composer' }).getByRole('textbox').focus()
  await eventually(async () => expect(await read('held.size')).toBe(0))
  await page.keyboard.up('Shift')

  // The text that was cut in the test before still lies in the person's own clipboard.
  await screen.click({ position: { x: 500, y: 250 } })
  await page.keyboard.press('Control+V')
  await eventually(async () => expect(await read('document.activeElement.value')).toBe('QuayBerth 6'))
  expect(await read('held.size')).toBe(0)
  await leave()
  await page.getByRole('button', { name: 'Browser view' }).click()
  await surface.waitFor()
})

test('a shell takes the size of its window, and stops a flood at once', async () => {
  await page.getByRole('button', { name: 'New tab', exact: true }).click()
  house.service.faults.set({ requests: [{ on: 'POST /terminal/connect', do: 'slow', ms: 500 }] })
  await page.getByRole('button', { name: 'Terminal' }).click()
  const composer = page.getByRole('group', { name: 'Message composer' }).getByRole('textbox')
  await composer.focus()
  const terminal = page.getByRole('application', { name: 'Agent terminal' })
  const shown = terminal.locator('.xterm-rows')
  await shown.getByText('agent').waitFor()
  // What is being written to the agent must not reach its shell.
  expect(await composer.evaluate((box) => box === document.activeElement)).toBe(true)
  await terminal.click()
  const text = () => shown.innerText()
  await page.keyboard.type('clear; stty size\n')
  await eventually(async () => expect(await text()).toMatch(/\d+ \d+/))
  const [rows] = /\d+ \d+/.exec(await text())!
  await page.setViewportSize({ width: 1600, height: 700 })
  await page.keyboard.type('clear; stty size\n')
  await eventually(async () => expect(/\d+ \d+/.exec(await text())?.[0]).not.toBe(rows))

  await page.keyboard.type('clear; yes 0123456789012345678901234567890123456789 | head -c 50000000\n')
  await eventually(async () => expect(await text()).toContain('0123456789'))
  await page.keyboard.press('Control+C')
  // All of it would take a minute. What is typed before the prompt is back may reach no shell.
  const stopped = Date.now()
  await eventually(async () => expect(await text()).toMatch(/\^C\s+agent\S+\s*$/))
  expect(Date.now() - stopped).toBeLessThan(10_000)
  await page.keyboard.type('exit\n')
  await page.getByText('The terminal session ended.').waitFor()
  await page.getByRole('button', { name: 'New terminal' }).waitFor()
})
