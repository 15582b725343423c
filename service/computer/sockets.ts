import { spawn } from '@lydell/node-pty'
import { createConnection } from 'node:net'
import { homedir } from 'node:os'
import { WebSocket } from 'ws'

/** Passes the bytes of the screen on as they are. */
export function serveScreen(client: WebSocket, socketPath: string): void {
  const screen = createConnection(socketPath)
  screen.on('data', (bytes) => client.send(bytes))
  screen.on('close', () => client.close())
  screen.on('error', () => client.close())
  client.on('message', (data: Buffer) => screen.write(data))
  client.on('close', () => screen.destroy())
}

/** Every client talks to the browser over a connection of its own, so that what it attached to ends with it. */
export function serveBrowser(client: WebSocket, browserAddress: string): void {
  const browser = new WebSocket(browserAddress, { perMessageDeflate: false, maxPayload: 256 * 2 ** 20 })
  const early: string[] = []
  client.on('message', (data: Buffer) => {
    if (browser.readyState === WebSocket.OPEN) browser.send(data.toString())
    else early.push(data.toString())
  })
  browser.on('open', () => {
    for (const text of early.splice(0)) browser.send(text)
  })
  browser.on('message', (data: Buffer) => client.send(data.toString()))
  browser.on('close', () => client.close())
  browser.on('error', () => client.close())
  client.on('close', () => browser.close())
}

/** What may be on its way to the client before it has shown any of it. */
const unshownLimit = 128 * 1024

const prompt = String.raw`\[\e[32m\]agent\[\e[0m\]:\[\e[34m\]\w\[\e[0m\]$ `

export function serveShell(client: WebSocket, display: string): void {
  // Not the settings of whoever runs the tests.
  const shell = spawn('bash', ['--noprofile', '--norc'], {
    name: 'xterm-256color',
    cwd: homedir(),
    env: { ...process.env, DISPLAY: display, LANG: 'C.UTF-8', PS1: prompt },
    encoding: null,
  })
  let unshown = 0
  shell.onData((data) => {
    const bytes = Buffer.from(data as unknown as Buffer)
    unshown += bytes.byteLength
    if (unshown > unshownLimit) shell.pause()
    client.send(bytes)
  })
  shell.onExit(() => client.close())
  client.on('message', (data: Buffer) => {
    const frame = JSON.parse(data.toString()) as
      | { type: 'input'; data: string }
      | { type: 'resize'; cols: number; rows: number }
      | { type: 'ack'; bytes: number }
    if (frame.type === 'input') shell.write(frame.data)
    else if (frame.type === 'resize') shell.resize(frame.cols, frame.rows)
    else {
      unshown -= frame.bytes
      if (unshown <= unshownLimit) shell.resume()
    }
  })
  client.on('close', () => shell.kill())
}
