import { createServer, type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { WebView, WebViewProblem, WebViewState } from '../../web-view-contract.ts'
import { type HeadlessWindow, openHeadlessWindow } from '../testing/headless-window.ts'

const rectangle = { x: 300, y: 50, width: 600, height: 500 }
const seen: { path: string; method: string; body: string; cookie: string | undefined }[] = []
let origin: string

const pages: Record<string, string> = {
  '/fields': `<title>Fields</title><body style="margin:0">
    <input id="text" style="position:absolute;left:0;top:0;width:200px;height:40px">
    <button id="ask" style="position:absolute;left:0;top:50px;width:200px;height:40px" onclick="document.title = prompt('Your name?', 'nobody')">Ask</button>
    <select id="list" style="position:absolute;left:0;top:100px;width:200px;height:40px"><option>One<option>Two</select>
    <form action="/posted" method="post" target="_blank"><input name="a" value="b&amp;c" type="hidden">
    <button id="post" style="position:absolute;left:0;top:150px;width:200px;height:40px">Post</button></form>
    <a href="mailto:a@example.com" style="position:absolute;left:0;top:200px;width:200px;height:40px">Mail</a>
    <a href="/file" style="position:absolute;left:0;top:250px;width:200px;height:40px">File</a>
    <a href="/next" style="position:absolute;left:0;top:300px;width:200px;height:40px">Next</a>`,
  '/next': '<title>Next</title>',
  '/remember': `<title>Remember</title><script>document.cookie = 'who=me; max-age=1000'</script>`,
  '/strict': `<title>Strict</title><script>document.cookie = 'who=me; SameSite=Strict'</script>`,
}

const readBody = async (request: IncomingMessage) => Buffer.concat(await request.toArray()).toString()

const server = createServer(async (request, response) => {
  const path = request.url ?? ''
  seen.push({ path, method: request.method ?? '', body: await readBody(request), cookie: request.headers.cookie })
  if (path === '/silent') return
  if (path === '/slow') await new Promise((resolve) => setTimeout(resolve, 1500))
  if (path === '/mail') return response.writeHead(302, { location: 'mailto:a@example.com' }).end()
  if (path === '/file') response.setHeader('Content-Disposition', 'attachment; filename=a.txt')
  response.setHeader('Content-Type', 'text/html')
  response.end(pages[path] ?? `<title>${path}</title>`)
})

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

interface Opened {
  readonly view: WebView
  readonly states: WebViewState[]
  readonly problems: WebViewProblem[]
  readonly navigations: string[]
  readonly press: (x: number, y: number) => Promise<void>
}

function open(address: string, partition = 'one'): Opened {
  const navigations: string[] = []
  const view = headless.webViews.open({
    partition,
    cornerRadius: 14,
    windowKeys: ['Control+k'],
    mayNavigate: (next) => navigations.push(next) > 0,
    takeKey: ({ key }) => key === 'F12',
  })
  const states: WebViewState[] = []
  const problems: WebViewProblem[] = []
  view.onChanged((state) => states.push(state))
  view.onProblem((problem) => problems.push(problem))
  view.place(rectangle)
  view.load(address)
  const press = async (x: number, y: number) => {
    for (const type of ['mousePressed', 'mouseReleased']) {
      const at = { x: rectangle.x + x, y: rectangle.y + y }
      await headless.window.session.send('Input.dispatchMouseEvent', {
        type,
        ...at,
        button: 'left',
        buttons: 1,
        clickCount: 1,
      })
    }
  }
  return { view, states, problems, navigations, press }
}

/** The machine may be busy. */
const eventually = (check: () => unknown) => vi.waitFor(check, 20_000)
const loaded = (view: WebView, title: string) =>
  eventually(() => expect(view.state()).toMatchObject({ isLoading: false, title }))
const inPage = (view: WebView, expression: string) => view.evaluate(expression, 2000)

test('a page takes what the person does in its rectangle', async () => {
  const { view, press } = open(`${origin}/fields`)
  await loaded(view, 'Fields')
  await eventually(async () => {
    await press(50, 20)
    expect(await inPage(view, 'document.activeElement.id')).toBe('text')
  })
  for (const key of 'aä') {
    for (const type of ['keyDown', 'keyUp']) {
      await headless.window.session.send('Input.dispatchKeyEvent', {
        type,
        key,
        code: 'KeyA',
        windowsVirtualKeyCode: 65,
        ...(type === 'keyDown' && { text: key }),
      })
    }
  }
  await eventually(async () => expect(await inPage(view, 'text.value')).toBe('aä'))
  // The window's own key, on a Russian keyboard.
  await headless.window.session.send('Input.dispatchKeyEvent', {
    type: 'rawKeyDown',
    key: 'л',
    code: 'KeyK',
    windowsVirtualKeyCode: 75,
    modifiers: 2,
  })
  const { result } = await headless.window.session.send<{ result: { value: string } }>('Runtime.evaluate', {
    expression: 'keys',
  })
  expect(result.value).toBe('л')
  view.close()
}, 60_000)

test('a page gets the keys when it is told to, but takes them from nobody', async () => {
  const { view } = open(`${origin}/fields`)
  const run = async (expression: string) => {
    const { result } = await headless.window.session.send<{ result: { value: string } }>('Runtime.evaluate', {
      expression,
    })
    return result.value
  }
  const focused = () => run('document.activeElement.localName')
  await run(`document.body.append(Object.assign(document.createElement('input'), { id: 'own' })); own.focus()`)
  view.focus()
  await loaded(view, 'Fields')
  expect(await focused()).toBe('input')
  await run('own.remove()')
  await inPage(view, 'text.focus()')
  expect(await focused()).toBe('body')
  view.focus()
  await eventually(async () => expect(await focused()).toBe('div'))
  await run(`{ const element = document.activeElement; element.blur(); element.focus() }`)
  expect(await focused()).toBe('div')
  view.close()
}, 60_000)

test.for([
  ['Control+V of another layout', { key: 'v', code: 'Period', windowsVirtualKeyCode: 86, modifiers: 2 }],
  ['Shift+Insert', { key: 'Insert', code: 'Insert', windowsVirtualKeyCode: 45, modifiers: 8 }],
] as const)('%s pastes what was copied outside the page', { timeout: 60_000 }, async ([, key]) => {
  const { view } = open(`${origin}/fields`)
  await loaded(view, 'Fields')
  await headless.window.session.send('Runtime.evaluate', {
    expression: `{
      const field = document.body.appendChild(document.createElement('input'))
      field.value = '${key.code}'
      field.select()
      document.execCommand('copy')
      field.remove()
    }`,
    userGesture: true,
  })
  await inPage(view, 'text.focus()')
  view.focus()
  await eventually(async () => {
    await headless.window.session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...key })
    await headless.window.session.send('Input.dispatchKeyEvent', { type: 'keyUp', ...key })
    expect(await inPage(view, 'text.value')).toContain(key.code)
  })
  view.close()
})

test('what a page asks is answered by keyboard, also after a click beside it', async () => {
  const { view, press } = open(`${origin}/fields`)
  await loaded(view, 'Fields')
  await press(50, 70)
  await eventually(() => expect(view.evaluate('0', 300)).rejects.toThrow('The page does not answer'))
  await eventually(() => expect(view.capture()).rejects.toThrow('waits for the person'))
  await new Promise((resolve) => setTimeout(resolve, 1000))
  await press(50, 20)
  for (const [key, text] of [
    ['6', '6'],
    ['Enter', '\r'],
  ]) {
    await headless.window.session.send('Input.dispatchKeyEvent', { type: 'keyDown', key, text })
    await headless.window.session.send('Input.dispatchKeyEvent', { type: 'keyUp', key })
  }
  await loaded(view, '6')
  view.close()
}, 60_000)

test.for([
  ['its own site', '127.0.0.1', 'who=me'],
  ['another site, which does not take it for the person', 'localhost', undefined],
] as const)(
  'a form that posts into a new window arrives whole, once, in the same view: at %s',
  { timeout: 60_000 },
  async ([, host, cookie]) => {
    const site = origin.replace('127.0.0.1', host)
    const known = open(`${site}/strict`)
    await loaded(known.view, 'Strict')
    known.view.close()
    const { view, press, navigations } = open(`${origin}/fields`)
    await loaded(view, 'Fields')
    await inPage(view, `document.forms[0].action = '${site}/posted'`)
    seen.length = 0
    await press(50, 170)
    await loaded(view, '/posted')
    const posts = seen.filter(({ path }) => path === '/posted')
    expect(posts).toEqual([{ path: '/posted', method: 'POST', body: 'a=b%26c', cookie }])
    expect(navigations).toEqual([`${site}/posted`])
    view.close()
  },
)

test('mail links and downloads go nowhere, and other links ask first', async () => {
  const { view, press, navigations, problems } = open(`${origin}/fields`)
  await loaded(view, 'Fields')
  await press(50, 220)
  await press(50, 270)
  await eventually(() => expect(problems).toEqual(['download']))
  // The download is told of a moment before the page has stopped.
  await eventually(() => expect(view.state()).toMatchObject({ address: `${origin}/fields`, isLoading: false }))
  await press(50, 320)
  await loaded(view, 'Next')
  expect(navigations).toEqual([`${origin}/file`, `${origin}/next`])
  await eventually(() => expect(view.state()).toMatchObject({ canGoBack: true, canGoForward: false }))
  view.go(-1)
  await loaded(view, 'Fields')
  await eventually(() => expect(view.state()).toMatchObject({ canGoBack: false, canGoForward: true }))
  view.close()
}, 60_000)

test('a page counts as loading from the moment that it is asked for', async () => {
  const { view } = open(`${origin}/next`)
  await loaded(view, 'Next')
  view.load(`${origin}/slow`)
  expect(view.state()).toMatchObject({ isLoading: true, address: `${origin}/slow` })
  for (let tries = 0; tries < 10; tries++) {
    await new Promise((resolve) => setTimeout(resolve, 100))
    expect(view.state().isLoading).toBe(true)
  }
  await loaded(view, '/slow')
  view.load('http://127.0.0.1:9/')
  await eventually(() => expect(view.state().isLoading).toBe(false))
  // Its own name, and not that of the page before it.
  expect(view.state()).toMatchObject({ address: 'http://127.0.0.1:9/', title: '127.0.0.1' })
  view.close()
}, 60_000)

test('a page whose successor never comes lives on, and can be left', async () => {
  const { view } = open(`${origin}/silent`)
  const silentVisits = () => seen.filter(({ path }) => path === '/silent').length
  const isAsked = (times: number) => eventually(() => expect(silentVisits()).toBe(times))
  const isAtRest = () => eventually(() => expect(view.state().isLoading).toBe(false))
  // Its page is still to be opened.
  view.stop()
  await isAtRest()
  view.reload()
  await isAsked(1)
  view.stop()
  await isAtRest()
  view.reload()
  await isAsked(2)

  const address = `${origin}/fields#text`
  view.load(address)
  await loaded(view, 'Fields')
  await inPage(view, `text.value = 'Written'`)
  const giveUps = [view.stop, () => view.go(-1)]
  for (const [index, giveUp] of giveUps.entries()) {
    view.load(`${origin}/silent`)
    await isAsked(3 + index)
    giveUp()
    await loaded(view, 'Fields')
    expect(await inPage(view, 'text.value')).toBe('Written')
    expect(view.state()).toMatchObject({ address, isStuck: false })
  }
  view.close()
}, 60_000)

test('partitions keep their cookies to themselves, also over an end of their browser', async () => {
  const first = open(`${origin}/remember`)
  await loaded(first.view, 'Remember')
  first.view.close()
  await headless.webViews.release()
  const again = open(`${origin}/next`)
  await loaded(again.view, 'Next')
  expect(seen.at(-1)!.cookie).toBe('who=me')
  const other = open(`${origin}/next`, 'two')
  await loaded(other.view, 'Next')
  expect(seen.at(-1)!.cookie).toBeUndefined()
  again.view.close()
  other.view.close()
}, 60_000)

test('nothing loads any more once the browser of a page has ended', async () => {
  const { view, problems } = open(`${origin}/next`)
  await loaded(view, 'Next')
  await headless.webViews.release()
  await eventually(() => expect(problems).toEqual(['crash']))
  view.load(`${origin}/fields`)
  view.reload()
  expect(problems).toEqual(['crash', 'crash', 'crash'])
  expect(view.state()).toMatchObject({ address: `${origin}/next`, isLoading: false })
  expect(view.isAlive()).toBe(false)
  view.close()
}, 60_000)

test('nothing is left of a page that was closed, though its browser goes on', async () => {
  const openAndClose = async () => {
    const { view, navigations } = open(`${origin}/next`)
    await loaded(view, 'Next')
    view.close()
    return new WeakRef(navigations)
  }
  const closed = await openAndClose()
  // The last one may stay until another takes its place.
  await openAndClose()
  setFlagsFromString('--expose-gc')
  const collectGarbage = runInNewContext('gc') as () => void
  await eventually(() => {
    collectGarbage()
    expect(closed.deref() === undefined).toBe(true)
  })
}, 60_000)

test('a hidden page can be captured, and shrinks for whoever asks', async () => {
  const { view } = open(`${origin}/fields`)
  await loaded(view, 'Fields')
  view.place(null)
  const picture = await view.capture()
  expect(picture).toMatchObject({ width: rectangle.width, height: rectangle.height })
  expect(await picture!.encode({ width: 300, quality: 0.7 })).toMatchObject({ width: 300, height: 250 })
  view.close()
}, 60_000)

test('a page is as dark as the window, whatever the desktop is', async () => {
  const { view } = open(`${origin}/next`)
  await loaded(view, 'Next')
  for (const scheme of ['dark', 'light']) {
    await headless.window.session.send('Runtime.evaluate', {
      expression: `document.documentElement.style.colorScheme = '${scheme}'`,
    })
    await eventually(async () =>
      expect(await inPage(view, `matchMedia('(prefers-color-scheme: ${scheme})').matches`)).toBe(true),
    )
  }
  view.close()
}, 60_000)
