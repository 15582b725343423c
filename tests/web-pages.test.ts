import { execFile, spawn } from 'node:child_process'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import type { Desktop } from './support/desktop.ts'
import { buildHouse, call, eventually } from './support/house.ts'
import { processesOf } from './support/processes-of.ts'
import { openTestSite } from './support/test-site.ts'

const run = promisify(execFile)

async function openPage(page: Page, address: string): Promise<void> {
  await page.getByRole('button', { name: 'Open browser' }).click()
  const field = page.getByRole('textbox', { name: 'Browser address' })
  await field.fill(address)
  await field.press('Enter')
}

/** Where the web page begins that is shown. */
const placeOfPage = (page: Page) =>
  page.evaluate(() => {
    const toolbar = document.querySelector('[aria-label="Browser address"]')!.closest('section')!
    const { x, y } = toolbar.lastElementChild!.getBoundingClientRect()
    return { x, y }
  })

/** Clicks at a place of the web page that is shown, with the mouse of the desktop. */
async function clickInPage(page: Page, desktop: Desktop, top: number, left = 150): Promise<void> {
  const area = await placeOfPage(page)
  const frame = await page.evaluate(() => ({ x: screenX, y: screenY + outerHeight - innerHeight }))
  await desktop.act(
    'mousemove',
    String(Math.round(frame.x + area.x + left)),
    String(Math.round(frame.y + area.y + top)),
    'sleep',
    '0.2',
    'click',
    '1',
  )
}

/** As the dialog of the desktop would: playwright's own answer leaves the path out. */
async function answerFileDialog(page: Page, file: string): Promise<void> {
  const session = await page.context().newCDPSession(page)
  await session.send('Page.enable')
  await session.send('Page.setInterceptFileChooserDialog', { enabled: true })
  session.once('Page.fileChooserOpened', ({ backendNodeId }) => {
    void session.send('DOM.setFileInputFiles', { files: [file], backendNodeId })
  })
}

/** In seconds. Nothing tells from outside that a list or a question is there. */
const opening = '1.5'

const titled = (page: Page, title: string) =>
  eventually(() =>
    page.getByRole('tab', { name: new RegExp(`^${title}.*Local`), selected: true }).waitFor({ timeout: 500 }),
  )

test('a web page beside the conversation does what it does in any browser, and knows the person again', async () => {
  const site = await openTestSite()
  const house = await buildHouse()
  const desktop = await house.openDesktop()
  const application = await house.start({ desktop })
  const { page } = application
  const onDesktop = { env: { ...process.env, ...desktop.env } }
  const press = (top: number, left?: number) => clickInPage(page, desktop, top, left)
  const told = (text: string) => eventually(() => expect(site.told).toContain(text))
  await run('setxkbmap', ['de'], onDesktop)
  await call(application, 'signIn')
  await openPage(page, site.origin)
  await titled(page, 'Nobody')

  await press(20)
  await titled(page, 'Ada')

  await told('bridge undefined')
  await told('place refused')

  await press(70)
  await desktop.act('sleep', opening, 'key', 'Down', 'Return')
  await told('list Two')

  await press(120)
  await desktop.act('sleep', opening, 'key', 'Return')
  await told('alert over')

  const copying = spawn('xclip', ['-selection', 'clipboard'], onDesktop)
  copying.stdin.end('From another program')
  await press(220)
  await desktop.act('key', 'ctrl+v')
  await told('pasted From another program')
  await desktop.act('key', 'ctrl+a', 'ctrl+x')
  await desktop.act('type', '--delay', '50', 'Grüße')
  await desktop.act('key', 'ctrl+a', 'ctrl+c')
  await eventually(async () => {
    const { stdout } = await run('xclip', ['-o', '-selection', 'clipboard'], onDesktop)
    expect(stdout).toBe('Grüße')
  })

  const file = join(house.dataFolder, 'note.txt')
  await writeFile(file, 'four')
  await answerFileDialog(page, file)
  await press(170, 60)
  await told('file note.txt 4')

  await press(320)
  await press(270)
  await titled(page, '/other')

  await application.quit()
  const again = await house.start({ desktop })
  await openPage(again.page, site.origin)
  await titled(again.page, 'Ada')
  // Whoever has opened a page goes on in it.
  await desktop.act('key', 'Tab', 'Tab', 'End')
  await told('list Three')
}, 180_000)

test('the browser behind web pages ends with the sign-in, and with a killed application', async () => {
  const site = await openTestSite()
  const house = await buildHouse()
  const browsers = () => processesOf(join(house.dataFolder, 'Quillmar Dev', 'browser'))
  const application = await house.start()
  await call(application, 'signIn')
  await openPage(application.page, site.origin)
  await titled(application.page, 'Nobody')
  expect(await browsers()).not.toEqual([])
  await call(application, 'signOut')
  await eventually(async () => expect(await browsers()).toEqual([]))

  await call(application, 'signIn')
  await openPage(application.page, site.origin)
  await titled(application.page, 'Nobody')
  await application.kill()
  // The host of the Local agents goes on alone for a while.
  const left = async () => (await processesOf(house.dataFolder)).filter((line) => !line.includes('--standalone-local'))
  await eventually(async () => expect(await left()).toEqual([]))
}, 180_000)

test('another person is nobody to the sites of the first one, who is known there again afterwards', async () => {
  const site = await openTestSite()
  const house = await buildHouse()
  const application = await house.start({ env: { APPROVE_SIGN_IN: 'no' } })
  const { page } = application
  const signInAs = async (account: string) => {
    const known = await house.openedAddresses()
    const signedIn = call(application, 'signIn')
    const address = await eventually(async () => {
      const opened = await house.openedAddresses()
      expect(opened.length).toBeGreaterThan(known.length)
      return new URL(opened.at(-1)!)
    })
    const login = address.searchParams.get('login')!
    await fetch(address, { method: 'POST', body: new URLSearchParams({ login, decision: 'approve', account }) })
    await signedIn
  }
  await signInAs('usr_ada org_studio')
  await openPage(page, site.origin)
  await titled(page, 'Nobody')
  await eventually(async () => {
    const { x, y } = await placeOfPage(page)
    await page.mouse.click(x + 150, y + 20)
    await page.getByRole('tab', { name: /^Ada/ }).waitFor({ timeout: 2000 })
  })
  await call(application, 'signOut')
  await signInAs('usr_ines org_studio')
  expect(await page.getByRole('tab', { name: /^Ada/ }).count()).toBe(0)
  await openPage(page, site.origin)
  await titled(page, 'Nobody')
  await call(application, 'signOut')
  await signInAs('usr_ada org_studio')
  await openPage(page, site.origin)
  await titled(page, 'Ada')
}, 180_000)

test('an agent shows a page that it has made, and is told what the person looks at', async () => {
  const house = await buildHouse()
  const application = await house.start()
  const { page } = application
  await call(application, 'signIn')
  const composer = page.getByRole('textbox', { name: /^Message / })
  const send = async (text: string) => {
    await composer.fill(text)
    await composer.press('Enter')
  }
  await send('Show me the fees on a web page')
  await titled(page, 'Harbour fees')

  const agent = (name: string) =>
    page.getByRole('list', { name: 'Agents' }).getByRole('button').filter({ hasText: name })
  await page.getByRole('button', { name: 'New tab', exact: true }).click()
  await agent('Ledger').click()
  await page.getByRole('button', { name: 'Open browser' }).waitFor()
  await agent('Juniper').click()
  await page.getByRole('tab').filter({ hasText: 'Harbour fees' }).click()
  await titled(page, 'Harbour fees')

  await send('Thanks')
  const url = `${house.origin}/tern/artefacts/harbour-fees`
  await eventually(() =>
    expect(JSON.parse(house.service.log.find('POST /inputs').at(-1)!.body!)).toMatchObject({
      browser_context: {
        view: 'local',
        active_tab: { location: 'local', title: expect.stringContaining('Harbour fees'), url },
      },
    }),
  )
}, 180_000)
