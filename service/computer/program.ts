/**
 * The computer of one agent: a screen with a window manager and a browser, and shells. It prints its address and lives
 * as long as its standard input.
 */
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { WebSocketServer } from 'ws'
import { picturePage } from './picture-page.ts'
import { homePage } from './pages.ts'
import { openBrowser, openScreen } from './screen.ts'
import { serveBrowser, serveScreen, serveShell } from './sockets.ts'

const folder = mkdtempSync(join(tmpdir(), 'quillmar-computer-'))
const screen = await openScreen(folder)
let browserAddress = ''

const server = createServer((request, response) => {
  if (request.url !== '/frame') {
    response.setHeader('Content-Type', 'text/html; charset=utf-8')
    return response.end(homePage)
  }
  picturePage(browserAddress).then(
    (picture) => response.setHeader('Content-Type', 'image/jpeg').end(picture),
    () => response.writeHead(503).end(),
  )
})
const sockets = new WebSocketServer({ server, perMessageDeflate: false, maxPayload: 16 * 2 ** 20 })
sockets.on('connection', (client, request) => {
  const { pathname, searchParams } = new URL(request.url ?? '/', 'http://computer')
  client.on('error', () => client.close())
  if (pathname === '/terminal') serveShell(client, screen.display)
  else if (searchParams.get('view') === 'browser') serveBrowser(client, browserAddress)
  else serveScreen(client, screen.socketPath)
})
await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
const { port } = server.address() as AddressInfo
const browser = await openBrowser(screen.display, folder, `http://127.0.0.1:${port}/`)
browserAddress = browser.address
console.log(`127.0.0.1:${port}`)

let isClosing = false
async function close() {
  if (isClosing) return
  isClosing = true
  if (browser.process.exitCode === null && browser.process.signalCode === null) {
    browser.process.kill()
    await once(browser.process, 'exit')
  }
  screen.close()
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
  process.exit(0)
}
browser.process.once('exit', close)
process.stdin.resume().once('end', close)
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.once(signal, close)
