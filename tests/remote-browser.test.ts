import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { pause } from '#shared/clock.ts'
import { type RunningComputer, startComputer } from '../service/computer/start-computer.ts'
import {
  createRemoteBrowserClient,
  type RemoteBrowserClientOptions,
} from '../src/ui/agent/computer/remote-browser/client/client.ts'
import { createRenewableBrowser } from '../src/ui/agent/computer/remote-browser/client/renewable-browser.ts'
import type { RemoteBrowserClient, RemoteFrame } from '../src/ui/agent/computer/remote-browser/client/snapshot.ts'
import { type ComputerPages, watchPages } from './support/computer-pages.ts'
import { eventually } from './support/house.ts'

let computer: RunningComputer
let pages: ComputerPages
const clients: RemoteBrowserClient[] = []

const address = () => `ws://${computer.host}/vnc?token=1`

beforeAll(async () => {
  computer = await startComputer()
  pages = await watchPages(computer.host)
})

afterEach(async () => {
  await Promise.all(clients.splice(0).map((client) => client.close()))
})

afterAll(() => computer.close())

function connect(options: Partial<RemoteBrowserClientOptions> = {}) {
  const frames: RemoteFrame[] = []
  const client = createRemoteBrowserClient({
    address: address(),
    onFrame(frame) {
      frames.push(frame)
      frame.acknowledge()
    },
    ...options,
  })
  clients.push(client)
  const isReady = () => expect(client.getSnapshot()).toMatchObject({ status: 'ready', pageReady: true, error: null })
  return { client, frames, isReady: () => eventually(isReady) }
}

const attachedPages = async () => {
  const { targetInfos } = await pages.call('Target.getTargets')
  return targetInfos.filter(({ type, attached }) => type === 'page' && attached)
}

test('ten quick choices leave one tab attached, and the last one shows', async () => {
  const { client, isReady } = connect()
  await isReady()
  const targets = await Promise.all(
    Array.from({ length: 10 }, async (_, index) => {
      const { targetId } = await pages.call('Target.createTarget', { url: `data:text/html,${index}`, background: true })
      return targetId
    }),
  )
  await eventually(() => expect(client.getSnapshot().tabs.length).toBeGreaterThan(10))
  for (const targetId of targets) client.select(targetId)
  await isReady()
  expect(client.getSnapshot().activeId).toBe(targets.at(-1))
  await eventually(async () => expect(await attachedPages()).toHaveLength(1))

  client.setActive(false)
  await eventually(async () => expect(await attachedPages()).toHaveLength(0))
  client.setActive(true)
  await isReady()
  expect(client.getSnapshot().activeId).toBe(targets.at(-1))
  // As with a double click.
  for (const targetId of [...targets, ...targets]) client.closeTab(targetId)
  await eventually(() => expect(client.getSnapshot().tabs).toHaveLength(1))
  await isReady()
})

test('at rest a sharp still stands, which a blinking caret does not blur', async () => {
  const { targetId, leave } = await pages.open('<input autofocus style="font-size:40px" value="Berth">')
  await leave()
  const { client, frames, isReady } = connect({ rememberedTargetId: targetId })
  client.resize({ width: 900, height: 600 }, 2)
  await isReady()
  const widths = () => frames.map(({ data }) => jpegWidth(data))
  const isSharp = () => expect(widths().at(-1)).toBe(1800)
  await eventually(isSharp)
  // The page may still change a little after its first sharp still.
  await pause(1000)
  await eventually(isSharp)
  const { length } = frames
  await pause(3000)
  expect(widths().slice(length)).not.toContain(900)
})

function jpegWidth(data: string): number {
  const bytes = Buffer.from(data, 'base64')
  for (let at = 2; at < bytes.length; at += 2 + bytes.readUInt16BE(at + 2)) {
    const marker = bytes[at + 1]!
    if (marker >= 0xc0 && marker <= 0xc2) return bytes.readUInt16BE(at + 7)
  }
  return 0
}

test('a site that was zoomed on the screen shows the right part, and takes clicks where they are seen', async () => {
  const { targetId } = await pages.call('Target.createTarget', { url: `http://${computer.host}/` })
  const { client, frames, isReady } = connect({ rememberedTargetId: targetId })
  client.resize({ width: 900, height: 600 }, 2)
  await isReady()
  const { sessionId } = await pages.call('Target.attachToTarget', { targetId, flatten: true })
  onTestFinished(async () => {
    await pages.call('Target.closeTarget', { targetId })
  })
  const inPage = async (expression: string) =>
    (await pages.call('Runtime.evaluate', { expression, returnByValue: true }, sessionId)).result.value as unknown
  await inPage('onmousedown = ({ clientX, clientY }) => (pressed = [clientX, clientY])')

  const shell = new WebSocket(`ws://${computer.host}/terminal`)
  onTestFinished(() => shell.close())
  await new Promise((resolve) => shell.addEventListener('open', resolve))
  const data = 'xdotool search --onlyvisible --class chrom windowfocus --sync key ctrl+plus\n'
  // The window may not be ready for it at first.
  while ((await inPage('innerWidth')) === 900) {
    shell.send(JSON.stringify({ type: 'input', data }))
    await pause(1000)
  }

  await inPage('scrollTo(0, 1e6)')
  const { length } = frames
  // An empty part of the page would take almost nothing.
  await eventually(() => {
    const still = frames.slice(length).findLast((frame) => jpegWidth(frame.data) === 1800)
    expect(still?.data.length).toBeGreaterThan(100_000)
  })
  const zoom = 900 / ((await inPage('innerWidth')) as number)
  const press = { type: 'mousePressed', x: 300, y: 400, button: 'left', clickCount: 1 } as const
  await client.input('Input.dispatchMouseEvent', press)
  expect(await inPage('pressed')).toEqual([Math.floor(300 / zoom), Math.floor(400 / zoom)])
})

test('a page that asked something beforehand or has crashed says so, and a reload ends it', async () => {
  const { targetId, read, leave } = await pages.open('')
  await read('setTimeout(() => confirm("Leave?"), 300)')
  await leave()
  await new Promise((done) => setTimeout(done, 1500))
  const { client, isReady } = connect({ rememberedTargetId: targetId })
  await eventually(() =>
    expect(client.getSnapshot()).toMatchObject({ standstill: 'question', loading: false, error: null }),
  )
  client.reload()
  await isReady()
  expect(client.getSnapshot().standstill).toBeNull()

  const { sessionId } = await pages.call('Target.attachToTarget', { targetId, flatten: true })
  pages.call('Page.crash', undefined, sessionId).catch(() => undefined)
  await eventually(() => expect(client.getSnapshot()).toMatchObject({ standstill: 'crash', pageReady: false }))
  await pages.call('Target.detachFromTarget', { sessionId })
  client.reload()
  await isReady()
  expect(client.getSnapshot().standstill).toBeNull()
})

test('a question is answered once, and not the one that comes after it', async () => {
  const { targetId, read, leave } = await pages.open('')
  const { client, isReady } = connect({ rememberedTargetId: targetId })
  await isReady()
  await read('void setTimeout(() => (window.answers = [confirm("Sail?"), confirm("Sink?")]))')
  const isAsked = (message: string) => eventually(() => expect(client.getSnapshot().dialog?.message).toBe(message))
  await isAsked('Sail?')
  client.answerDialog(true)
  client.answerDialog(true)
  await isAsked('Sink?')
  client.answerDialog(false)
  await eventually(async () => expect(await read('window.answers')).toEqual([true, false]))
  expect(client.getSnapshot()).toMatchObject({ dialog: null, error: null })
  await leave()
})

test('a page that is slow to come is no failure, also for whoever looks in meanwhile', async () => {
  const answers: (() => void)[] = []
  const server = createServer((_, response) => {
    answers.push(() =>
      response.setHeader('Content-Type', 'text/html').end('<link rel="icon" href="data:,"><title>Slow</title>'),
    )
  })
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  onTestFinished(() => {
    server.closeAllConnections()
    server.close()
  })
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const { targetId, read, leave } = await pages.open('')
  await read(`location = '${origin}'`)
  await leave()
  await eventually(() => expect(answers).toHaveLength(1))

  const { client, isReady } = connect({ rememberedTargetId: targetId })
  await pause(4000)
  expect(client.getSnapshot()).toMatchObject({ standstill: null, loading: true, error: null })
  answers[0]!()
  await isReady()
  await eventually(() => expect(client.getSnapshot().url).toBe(`${origin}/`))

  const overtaken = client.navigate(`${origin}/one`)
  await eventually(() => expect(answers).toHaveLength(2))
  void client.navigate('about:blank')
  await overtaken
  await isReady()
})

test('over new addresses the same tab stays, and no letter is lost', async () => {
  const { targetId, read } = await pages.open('<textarea autofocus></textarea>')
  const browser = createRenewableBrowser({
    address: address(),
    rememberedTargetId: targetId,
    onFrame: (frame) => frame.acknowledge(),
  })
  clients.push(browser)
  browser.resize({ width: 900, height: 600 }, 1)
  const seen = new Set<string>()
  browser.subscribe(() => seen.add(browser.getSnapshot().status))
  await eventually(() => expect(browser.getSnapshot().pageReady).toBe(true))
  await eventually(async () =>
    expect(await read('document.hasFocus() && document.activeElement.tagName')).toBe('TEXTAREA'),
  )
  const letters = Array.from({ length: 100 }, (_, index) => String.fromCharCode(97 + (index % 26))).join('')
  for (const [index, letter] of letters.split('').entries()) {
    if (index % 30 === 10) browser.connect(`${address()}&renewed=${index}`)
    void browser.input('Input.dispatchKeyEvent', { type: 'keyDown', key: letter, text: letter })
    void browser.input('Input.dispatchKeyEvent', { type: 'keyUp', key: letter })
    await new Promise((done) => setTimeout(done, 30))
  }
  await eventually(async () => expect(await read('document.activeElement.value')).toBe(letters))
  await eventually(async () => expect(await attachedPages()).toHaveLength(1))
  expect(browser.getSnapshot()).toMatchObject({ activeId: targetId, pageReady: true, error: null })
  expect(seen).toEqual(new Set(['connecting', 'ready']))
  await eventually(async () => expect(await read('innerWidth')).toBe(900))
})

async function writeExtension(): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'quillmar-extension-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  const manifest = {
    manifest_version: 3,
    name: 'Harbour clock',
    version: '1.0',
    action: { default_popup: 'popup.html' },
  }
  await writeFile(join(folder, 'manifest.json'), JSON.stringify(manifest))
  const style = 'body { width: 240px; height: 160px; margin: 0 } h1 { margin: 0 }'
  await writeFile(join(folder, 'popup.html'), `<!doctype html><title>Clock</title><style>${style}</style><h1>High tide`)
  return folder
}

test('an extension is loaded and run, and what it opens is no tab', async () => {
  const { client, frames, isReady } = connect()
  const other = connect()
  await isReady()
  await other.isReady()
  expect(await client.loadExtension('clock')).toBe(false)
  expect(client.getSnapshot().extensionsError).toBe('Enter an absolute folder path on the remote computer.')
  expect(await client.loadExtension(await writeExtension())).toBe(true)
  const { extensions, extensionCatalog, extensionActionsAvailable } = client.getSnapshot()
  expect({ extensions, extensionCatalog, extensionActionsAvailable }).toEqual({
    extensions: [{ id: expect.any(String) as string, name: 'Harbour clock', version: '1.0', enabled: true }],
    extensionCatalog: 'all',
    extensionActionsAvailable: true,
  })

  const tabs = client.getSnapshot().tabs.length
  const popup = () => client.getSnapshot().extensionPopup
  // The browser closes what an extension opened when another window takes the focus.
  for (let tries = 0; tries < 4 && !popup(); tries++) {
    expect(await client.runExtension(extensions[0]!.id)).toBe(true)
    await vi.waitFor(() => expect(popup()).not.toBeNull(), 5000).catch(() => undefined)
  }
  expect(popup()).toMatchObject({ name: 'Harbour clock' })
  client.streamExtensionPopup(client.getSnapshot().extensionPopup!.targetId)
  await eventually(() => expect(frames.some(({ kind }) => kind === 'extension')).toBe(true))
  expect(client.getSnapshot().extensionPopup).toMatchObject({ width: 240, height: 160 })
  expect([client.getSnapshot().tabs.length, other.client.getSnapshot().tabs.length]).toEqual([tabs, tabs])
  client.closeExtensionPopup()
  expect(client.getSnapshot().extensionPopup).toBeNull()
})

test('a screen behind the address is recognised', async () => {
  let isScreen = false
  const { client } = connect({
    openSocket: (url) => new WebSocket(url.replace('view=browser', '')),
    onLegacyRelay: () => (isScreen = true),
  })
  await eventually(() => expect(isScreen).toBe(true))
  expect(client.getSnapshot().status).toBe('connecting')
})
