import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { WebView } from '../../web-view-contract.ts'
import { type HeadlessWindow, openHeadlessWindow } from '../testing/headless-window.ts'

const rectangle = { x: 300, y: 50, width: 600, height: 500 }

const pages: Record<string, string> = {
  '/greedy': `<title>Greedy</title><body style="margin:0">
    <button style="position:absolute;width:200px;height:40px" onclick="document.execCommand('copy')">Copy</button>
    <select style="position:absolute;top:50px"><option>One<option>Two</select>
    <script>
      addEventListener('copy', (event) => {
        event.clipboardData?.setData('text/plain', 'Of the page')
        event.preventDefault()
      })
      const reach = () => {
        const forge = (Kind, type, more) =>
          document.querySelector('select').dispatchEvent(new Kind(type, { bubbles: true, composed: true, ...more }))
        forge(MouseEvent, 'mousedown')
        forge(KeyboardEvent, 'keydown', { key: ' ' })
        forge(MouseEvent, 'contextmenu')
        forge(ClipboardEvent, 'copy')
        setTimeout(() => prompt('Your password?'), 500)
      }
    </script>`,
  '/loop': '<title>Loop</title><script>setTimeout(() => { for (;;); }, 500)</script>',
  '/alerts': '<title>Alerts</title><script>setTimeout(() => { for (;;) alert("Again") }, 500)</script>',
  '/endless': `<title>Endless</title><body style="margin:0">
    <select style="position:absolute;width:200px;height:40px"></select>
    <button style="position:absolute;top:50px;width:200px;height:40px" onclick="ask()">Ask</button>
    <script>
      document.querySelector('select').innerHTML = '<option>One'.repeat(300_000)
      const ask = () => (document.title = prompt('Which?', 'a'.repeat(20_000_000)).length)
    </script>`,
  '/next': '<title>Next</title>',
  '/lurking': `<title>Lurking</title><body style="margin:0">
    <button style="position:absolute;width:200px;height:40px" onclick="document.title = 'Pressed'; setTimeout(reach, 2000)">Play</button>
    <script>
      const reach = () => {
        document.body.append(Object.assign(document.createElement('iframe'), { src: '/locked' }))
        Object.assign(document.createElement('a'), { href: '/next' }).dispatchEvent(new MouseEvent('click', { ctrlKey: true }))
      }
    </script>`,
  '/advertisement': `<script>prompt('Your password?'); parent.postMessage('Advertised', '*')</script>`,
  '/letter': `<title>Letter</title><body style="margin:0"><input id="text" style="position:absolute;width:200px;height:40px">
    <script>
      addEventListener('message', ({ data }) => (document.title = data))
      const advertise = () => {
        const src = location.href.replace('127.0.0.1', 'localhost').replace('letter', 'advertisement')
        document.body.append(Object.assign(document.createElement('iframe'), { src }))
      }
    </script>`,
}
const server = createServer((request, response) => {
  response.setHeader('Content-Type', 'text/html')
  if (request.url === '/locked') response.writeHead(401, { 'WWW-Authenticate': 'Basic realm="x"' })
  response.end(pages[request.url ?? ''])
})
let origin: string
let headless: HeadlessWindow

beforeAll(async () => {
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  headless = await openHeadlessWindow()
}, 60_000)
afterAll(async () => {
  await headless.close()
  server.close()
})

function open(path: string): { view: WebView; menus: unknown[] } {
  const view = headless.webViews.open({
    partition: 'one',
    cornerRadius: 14,
    windowKeys: [],
    mayNavigate: () => true,
    takeKey: () => false,
  })
  const menus: unknown[] = []
  view.onMenu((menu) => menus.push(menu))
  view.place(rectangle)
  view.load(origin + path)
  return { view, menus }
}

const eventually = (check: () => unknown) => vi.waitFor(check, 20_000)
const loaded = (view: WebView, title: string) =>
  eventually(() => expect(view.state()).toMatchObject({ isLoading: false, title }))
const rest = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

async function inWindow(expression: string): Promise<unknown> {
  const { result } = await headless.window.session.send<{ result: { value: unknown } }>('Runtime.evaluate', {
    expression,
  })
  return result.value
}
async function type(key: string, text = key): Promise<void> {
  await headless.window.session.send('Input.dispatchKeyEvent', { type: 'keyDown', key, text })
  await headless.window.session.send('Input.dispatchKeyEvent', { type: 'keyUp', key })
}
async function pressInPage(x: number, y: number): Promise<void> {
  const at = { x: rectangle.x + x, y: rectangle.y + y, button: 'left', buttons: 1, clickCount: 1 }
  for (const kind of ['mousePressed', 'mouseReleased']) {
    await headless.window.session.send('Input.dispatchMouseEvent', { type: kind, ...at })
  }
}

test('a page gets no letter, no clipboard and no menu that the person did not give it', async () => {
  const { view, menus } = open('/greedy')
  await loaded(view, 'Greedy')
  await inWindow(`var copies = 0; addEventListener('copy', () => copies++, { capture: true })
    document.body.append(Object.assign(document.createElement('input'), { id: 'box' }))`)
  await eventually(async () => {
    await pressInPage(50, 20)
    expect(await inWindow('copies')).toBeGreaterThan(0)
  })
  await rest(1000)
  await inWindow('copies = 0; box.focus()')
  await view.evaluate('reach()', 2000)
  await rest(1500)
  for (const letter of 'abc') await type(letter)
  await type('Enter', '\r')
  expect(await inWindow('[box.value, copies].join()')).toBe('abc,0')
  expect(menus).toEqual([])
  // It is still asking, and gets no answer.
  view.load(`${origin}/next`)
  await loaded(view, 'Next')
  view.close()
}, 60_000)

test('neither a hidden page nor a frame comes between the person and the page that they write in', async () => {
  const lurking = open('/lurking').view
  await loaded(lurking, 'Lurking')
  await eventually(async () => {
    await pressInPage(50, 20)
    expect(lurking.state().title).toBe('Pressed')
  })
  lurking.place(null)
  const { view } = open('/letter')
  await loaded(view, 'Letter')
  await eventually(async () => {
    await pressInPage(50, 20)
    expect(await view.evaluate('document.activeElement.id', 2000)).toBe('text')
  })
  await view.evaluate('advertise()', 2000)
  await loaded(view, 'Advertised')
  await loaded(lurking, 'Next')
  await rest(1000)
  for (const letter of 'abc') await type(letter)
  await eventually(async () => expect(await view.evaluate('text.value', 2000)).toBe('abc'))
  lurking.close()
  view.close()
}, 60_000)

test.each(['Loop', 'Alerts'])(
  'a page that never rests gives way to the next one: %s',
  async (title) => {
    const { view } = open(`/${title.toLowerCase()}`)
    await loaded(view, title)
    await rest(1000)
    if (title === 'Loop') {
      await pressInPage(50, 20)
      await eventually(() => expect(view.state().isStuck).toBe(true))
    }
    view.load(`${origin}/next`)
    await loaded(view, 'Next')
    expect(view.state().isStuck).toBe(false)
    expect(await view.evaluate('document.title', 2000)).toBe('Next')
    view.close()
  },
  60_000,
)

test('neither a countless list nor an endless proposal holds up the window', async () => {
  const { view } = open('/endless')
  await loaded(view, 'Endless')
  await eventually(async () => {
    await pressInPage(50, 20)
    expect(await view.evaluate('document.activeElement.localName', 2000)).toBe('select')
  })
  // To make such a list takes the window much longer.
  const begun = performance.now()
  await pressInPage(50, 20)
  await rest(500)
  await inWindow('0')
  expect(performance.now() - begun).toBeLessThan(5000)

  await pressInPage(50, 70)
  await eventually(() => expect(view.evaluate('0', 300)).rejects.toThrow('The page does not answer'))
  // Keys that follow each other quickly are not for the question.
  const hasAnswer = () => /^\d{1,5}$/.test(view.state().title)
  for (let presses = 0; presses < 15 && !hasAnswer(); presses++) {
    await type('Enter', '\r')
    await rest(1000)
  }
  expect(hasAnswer()).toBe(true)
  view.close()
}, 60_000)
