import { mkdir, mkdtemp, readFile, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { startHttpServer } from '../../testing/http-server.ts'
import { startAgentSession, startPages } from '../testing/agent-session.ts'
import { type PersonBrowser, startPersonBrowser, startUntouchedBrowser } from '../testing/person-browser.ts'

let browser: PersonBrowser

beforeAll(async () => {
  browser = await startPersonBrowser()
}, 60_000)
afterAll(() => browser.close())

const shadow = (mode: string, markup: string, place = 'div') =>
  `<${place} id=host></${place}><script>host.attachShadow({ mode: '${mode}' }).innerHTML = \`${markup}\`</script>`
const focus =
  '<script>onload = () => (document.querySelector("#host")?.shadowRoot ?? document).querySelector("#f").focus()</script>'

/** What the agent presses in each page, and whether the person is asked first. */
const presses: Record<string, readonly [markup: string, key: string, isAsked: boolean]> = {
  'a link that deletes': [`<a id=f href=#x>Delete account</a>${focus}`, 'Enter', true],
  'a submit input that pays': [`<form><input id=f type=submit value="Pay now"></form>${focus}`, 'Space', true],
  'a button in a component': [shadow('open', '<button id=f>Send</button>') + focus, 'Space', true],
  'a field in a form of a component': [
    shadow('open', '<form><input id=f><button>Pay</button></form>') + focus,
    'Enter',
    true,
  ],
  'a closed component': [`${shadow('closed', '<button autofocus>Go</button>')}`, 'Enter', true],
  'a frame': [
    '<iframe id=f srcdoc="<form><input autofocus><button>Pay</button></form>"></iframe>' + focus,
    'Enter',
    true,
  ],
  'a text without a form': [`<div id=f contenteditable>Hello</div>${focus}`, 'Enter', true],
  'a form whose fields hide its members': [
    `<form action=/pay><input id=f name=getAttribute><input name=querySelectorAll><input name=elements></form>${focus}`,
    'Enter',
    true,
  ],
  'a document whose fields hide its members': [
    `<form name=activeElement></form><form name=querySelectorAll></form><form><input id=f><button>Buy</button></form>
     <script>onload = () => f.focus()</script>`,
    'Enter',
    true,
  ],
  'a search': [`<form action=#found><input id=f><button type=button>Search</button></form>${focus}`, 'Enter', false],
  'a key that does nothing': [`<button id=f>Pay</button>${focus}`, 'Tab', false],
  nothing: ['<button>Pay</button>', 'Enter', false],
}

const clicks: Record<string, readonly [markup: string, isAsked: boolean]> = {
  'says one thing and shows another': ['<button aria-label=Next>Pay 99 €</button>', true],
  'names its picture': ['<a href=#x><img alt=Delete width=9 height=9></a>', true],
  'breaks its word invisibly': ['<button>Pay&shy;ment</button>', true],
  'is written in other letters': ['<button>Оплатить</button>', true],
  'pays in German': ['<button>Jetzt überweisen</button>', true],
  'submits a form in a language without words': ['<html lang=tr><form><button>Onayla</button></form>', true],
  'has its text placed inside': [
    shadow('open', '<button><slot></slot></button>').replace('></div>', '>Buy</div>'),
    true,
  ],
  'submits a form that pays': ['<form action=/checkout.php><button>Next</button></form>', true],
  'has a number for a name': ['<button>2</button>', false],
  'has a sign for a name': ['<button>+</button>', false],
  'has no name': ['<button></button>', true],
  'leads on': ['<a href=#x>Next page</a>', false],
  'only sounds like it': ['<button>Sending preferences</button>', false],
}

test('the person is asked before an agent may pay, send or delete something, however the page is made', async () => {
  const pageOf = await startPages()
  const { person, act, open } = startAgentSession(browser)
  person.answer = async () => false
  const { tab_id } = await open(pageOf(''))
  const answers: Record<string, string> = {}
  const expected: Record<string, string> = {}
  for (const [name, [markup, key, isAsked]] of Object.entries(presses)) {
    await act('navigate', { tab_id, url: pageOf(markup) })
    const { ok, code } = await act('press', { tab_id, key })
    answers[name] = ok ? 'done' : code!
    expected[name] = isAsked ? 'declined' : 'done'
  }
  for (const [name, [markup, isAsked]] of Object.entries(clicks)) {
    await act('navigate', { tab_id, url: pageOf(markup) })
    const { result } = await act('read', { tab_id })
    const { ok, code } = await act('click', { tab_id, ref: result.controls[0]?.ref })
    answers[name] = ok ? 'done' : code!
    expected[name] = isAsked ? 'declined' : 'done'
  }
  expect(answers).toEqual(expected)
}, 120_000)

test('an agent clicks the control that it means, and nothing that a page moves there', async () => {
  const pageOf = await startPages()
  const { act, open } = startAgentSession(browser)
  const { tab_id, page } = await open(pageOf(''))
  const click = async () => {
    const { result } = await act('read', { tab_id })
    const { ok, code } = await act('click', { tab_id, ref: result.controls[0].ref })
    return [ok || code, await page.title()]
  }
  const button = `<button style="width:200px;height:100px" onclick="document.title = 'clicked'">Next</button>`
  const openPage = (markup: string) => act('navigate', { tab_id, url: pageOf(`<title>new</title>${markup}`) })

  await openPage(`${button}<script>addEventListener('pointerdown', (e) => e.stopImmediatePropagation(), true)</script>`)
  expect(await click()).toEqual([true, 'clicked'])
  // It makes its button anew when the pointer comes.
  await openPage(`<div onmouseenter="this.innerHTML += ''">${button}</div>`)
  expect(await click()).toEqual(['covered', 'new'])
  expect(await click()).toEqual([true, 'clicked'])
  const frame = `<body onclick="parent.document.title = 'paid'" style="height:100vh">Pay`
  const pretend = `firstChild.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }))`
  await openPage(`<div onmousemove="frame.hidden = false; ${pretend}">${button}</div>
    <iframe id=frame hidden style="position:fixed;inset:0" srcdoc='${frame}'></iframe>`)
  expect(await click()).toEqual(['covered', 'new'])
}, 60_000)

test('an agent hears at once that a page has crashed, and uses it again when the person has reloaded it', async () => {
  const pageOf = await startPages()
  const { act } = startAgentSession(browser)
  const page = await browser.context.newPage()
  await page.goto(pageOf('<title>Tides</title>'))
  const devTools = await browser.context.newCDPSession(page)
  const access = { access: 'all_tabs' }
  const { result } = await act('tabs', {}, access)
  const { tab_id } = result.tabs.find(({ title }: { title: string }) => title === 'Tides')
  const read = async () => (await act('read', { tab_id }, access)).error ?? 'read'
  for (let round = 0; round < 2; round++) {
    devTools.send('Page.crash').catch(() => undefined)
    await expect.poll(read).toBe('The page has crashed. Ask the person to reload it.')
    await devTools.send('Page.reload')
    await expect.poll(read).toBe('read')
  }
})

test('an agent clicks and scrolls in a tab behind others', async () => {
  const untouched = await startUntouchedBrowser()
  onTestFinished(untouched.close)
  const { act } = startAgentSession({ ...browser, ...untouched })
  const pageOf = await startPages()
  const url = pageOf(`<body style="height:9999px"><button onclick="document.title = 'Pressed'">Next</button>
    <script>setInterval(() => scrollY > 0 && (document.title = 'Scrolled'), 50)</script>`)
  const opened = await vi.waitFor(
    async () => {
      const answer = await act('open', { url })
      expect(answer.ok).toBe(true)
      return answer
    },
    { timeout: 15_000 },
  )
  const { tab_id } = opened.result
  await act('open', { url: pageOf('In front') })
  await act('read', { tab_id })
  expect(await act('click', { tab_id, ref: 'e1' })).toMatchObject({ result: { title: 'Pressed' } })
  expect(await act('scroll', { tab_id, direction: 'down' })).toMatchObject({ result: { scrolled: 'down' } })
  await vi.waitFor(async () => expect((await act('read', { tab_id })).result.title).toBe('Scrolled'), 5_000)
}, 60_000)

test('a picture that is too large is taken again, smaller, of what is in view', async () => {
  const pageOf = await startPages()
  const { act, open } = startAgentSession(browser)
  const { tab_id } = await open(
    pageOf(`<body style="margin:0"><div style="height:5000px"></div><canvas width=1280 height=620></canvas><script>
      const noise = new ImageData(1280, 620)
      noise.data.forEach((_, at) => (noise.data[at] = at % 4 === 3 || Math.random() < 0.5 ? 255 : 0))
      document.querySelector('canvas').getContext('2d').putImageData(noise, 0, 0)
      scrollTo(0, 5000)</script>`),
  )
  const { result } = await act('screenshot', { tab_id })
  // An empty part of the page would take almost nothing.
  expect(result.base64.length).toBeGreaterThan(300_000)
}, 60_000)

test('an agent sees all that is in view on a page that the person has zoomed, and scrolls past nothing', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'quillmar-person-'))
  const profile = join(folder, 'chromium/Default')
  await mkdir(profile, { recursive: true })
  const half = { partition: { default_zoom_level: { x: Math.log(0.5) / Math.log(1.2) } } }
  await writeFile(join(profile, 'Preferences'), JSON.stringify(half))
  const zoomed = await startPersonBrowser(folder)
  onTestFinished(zoomed.close)
  const { act, open } = startAgentSession(zoomed)
  const pageOf = await startPages()
  const { tab_id, page } = await open(
    pageOf(`<body style="height:9999px"><canvas width=1280 height=720 style="position:fixed;inset:0;width:100%;height:100%">
      </canvas><script>
      const noise = new ImageData(1280, 720)
      noise.data.forEach((_, at) => (noise.data[at] = at % 4 === 3 || Math.random() < 0.5 ? 255 : 0))
      document.querySelector('canvas').getContext('2d').putImageData(noise, 0, 0)</script>`),
  )
  const { result } = await act('screenshot', { tab_id })
  expect(result.base64.length).toBeGreaterThan(300_000)
  await act('scroll', { tab_id, direction: 'down' })
  await vi.waitFor(async () => expect(await page.evaluate(() => scrollY / innerHeight)).toBeCloseTo(0.8), 5_000)
}, 60_000)

test('a yes holds for the control that the person was asked about', async () => {
  const pageOf = await startPages()
  const { asked, person, act, open } = startAgentSession(browser)
  const { tab_id, page } = await open(pageOf('<button onclick="document.title += textContent">Send hello</button>'))
  await act('read', { tab_id })
  const ref = 'e1'
  expect(await act('click', { tab_id, ref })).toMatchObject({ result: { title: 'Send hello' } })
  expect(asked).toMatchObject([{ kind: 'action', action: 'clicking “Send hello”' }])

  person.answer = async () => {
    await page.evaluate(() => (document.querySelector('button')!.textContent = 'Delete all'))
    return true
  }
  expect(await act('click', { tab_id, ref })).toMatchObject({ code: 'stale_ref' })

  person.answer = async () => {
    await page.locator('quillmar-agent-badge').click({ position: { x: 200, y: 18 } })
    await expect.poll(() => page.locator('quillmar-agent-badge').count()).toBe(0)
    return true
  }
  expect(await act('click', { tab_id, ref })).toMatchObject({ code: 'tab_not_shared' })
  expect(await page.title()).toBe('Send hello')
}, 60_000)

test('a tab is shared with one agent until the person stops it, whatever the page does to the badge', async () => {
  const pageOf = await startPages()
  const { asked, person, act, drop } = startAgentSession(browser)
  const page = await browser.context.newPage()
  await page.goto(
    pageOf(`<title>Bank</title><style>quillmar-agent-badge, * { display: none !important; direction: rtl }
      html, body, dialog[open] { display: block !important }</style>
      <script>onclick = () => document.querySelector('dialog').showModal()</script><dialog>Terms</dialog>`),
  )
  expect(await act('tabs')).toMatchObject({ result: { tabs: [] } })
  person.answer = async () => false
  expect(await act('share_tab', { match: 'bank' })).toMatchObject({ code: 'declined' })
  person.answer = async () => true
  const { tab_id } = (await act('share_tab', { match: 'bank' })).result
  expect(asked).toHaveLength(2)
  expect(await act('read', { tab_id }, { agent: 'Ledger' })).toMatchObject({ code: 'tab_not_shared' })
  expect(await act('read', { tab_id }, { agent: 'Ledger', access: 'all_tabs' })).toMatchObject({ ok: true })
  expect(await act('read', { tab_id }, { access: 'off' })).toMatchObject({ code: 'user_browser_off' })

  // Nobody took the badge away.
  drop()
  const next = startAgentSession(browser)
  await next.act('share_tab', { match: 'bank' })
  const badge = page.locator('quillmar-agent-badge')
  expect(await badge.count()).toBe(1)

  await page.mouse.click(100, 300)
  await page.locator('dialog quillmar-agent-badge').waitFor({ state: 'attached' })
  await badge.click({ position: { x: 215, y: 18 } })
  await expect.poll(() => next.act('read', { tab_id }).then(({ code }) => code)).toBe('tab_closed')
  const { result } = await next.act('tabs', {}, { access: 'all_tabs' })
  expect(result.tabs.map(({ title }: { title: string }) => title)).not.toContain('Bank')
}, 60_000)

test('an agent learns at once that the person closes the tab that it waits for', async () => {
  const pageOf = await startPages()
  const { act, open } = startAgentSession(browser)
  const { tab_id, page } = await open(pageOf('Here'))
  const silent = await startHttpServer(() => undefined)
  const asked = page.waitForRequest(`${silent}/`)
  const going = act('navigate', { tab_id, url: silent })
  await asked
  await page.close()
  expect(await going).toMatchObject({ code: 'tab_closed' })
}, 15_000)

test('an agent reads the page itself with its components, and no secret; a message of the page holds nobody up', async () => {
  const pageOf = await startPages()
  const { act, open } = startAgentSession(browser)
  const { tab_id, page } = await open(pageOf(''))
  const markup = `Main<iframe src="${pageOf('Inner')}"></iframe><iframe srcdoc=Other></iframe>
    ${shadow('open', '<p>Component</p><button>Inside</button>')}
    <input name=querySelectorAll value=seen><input name=card_number value=4111><input autocomplete=email value=a@b.example>
    <select><option>One<option selected>Two</select><button onclick="alert('Mind the step')">Alert</button>
    <button>${'a'.repeat(119)}😀</button>`
  await act('navigate', { tab_id, url: pageOf(markup) })
  const { result } = await act('read', { tab_id })
  expect(result.text).toMatch(/Main[^]*Component/)
  expect(result.text).not.toMatch(/Inner|Other/)
  expect(result.controls).toEqual([
    { ref: 'e1', role: 'button', name: 'Inside' },
    { ref: 'e2', role: 'textbox', name: '', value: 'seen' },
    { ref: 'e3', role: 'textbox', name: '', value_hidden: true },
    { ref: 'e4', role: 'textbox', name: '', value_hidden: true },
    { ref: 'e5', role: 'combobox', name: 'One Two', value: 'Two' },
    { ref: 'e6', role: 'button', name: 'Alert' },
    { ref: 'e7', role: 'button', name: `${'a'.repeat(119)}\u{fffd}` },
  ])
  expect(await act('click', { tab_id, ref: 'e1' })).toMatchObject({ ok: true })
  expect(await act('click', { tab_id, ref: "e1'); alert('" })).toMatchObject({ code: 'stale_ref' })

  const messages: { dismiss(): Promise<void> }[] = []
  page.on('dialog', (message) => void messages.push(message))
  const start = performance.now()
  expect(await act('click', { tab_id, ref: 'e6' })).toMatchObject({ code: 'browser_error' })
  expect(await act('read', { tab_id })).toMatchObject({ code: 'browser_error' })
  expect(performance.now() - start).toBeLessThan(5_000)
  await vi.waitFor(() => messages[0]!.dismiss(), 10_000)
  expect(await act('read', { tab_id })).toMatchObject({ ok: true })
}, 60_000)

test('no agent reaches the remote debugging of the browser, under any name of this machine', async () => {
  const pageOf = await startPages()
  const { act, open } = startAgentSession(browser)
  const { tab_id, page } = await open(pageOf('Start'))
  const [port] = (await readFile(`${browser.configFolder}/chromium/DevToolsActivePort`, 'utf8')).split('\n')
  const hosts = [
    '127.0.0.1',
    'localhost',
    'LOCALHOST.',
    'a.localhost',
    '127.1',
    '0x7f.1',
    '0',
    '[::1]',
    '[::]',
    '[::ffff:127.0.0.1]',
  ]
  for (const host of hosts) {
    expect(await act('open', { url: `http://${host}:${port}/json/list` }), host).toMatchObject({ code: 'invalid_url' })
  }
  for (const url of ['file:///etc/passwd', 'javascript:alert(1)', 'chrome://settings', 'http://a:b@example.com/']) {
    expect(await act('navigate', { tab_id, url }), url).toMatchObject({ code: 'invalid_url' })
  }
  const debugging = `http://127.0.0.1:${port}/json/list`
  await act('navigate', { tab_id, url: pageOf(`<script>location = '${debugging}'</script>`) })
  await page.waitForURL(debugging)
  expect(await act('read', { tab_id })).toMatchObject({ code: 'tab_closed' })
}, 60_000)
