import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { WebSocket, WebSocketServer } from 'ws'

const command = 'Emulation.setFocusEmulationEnabled'

/**
 * Playwright makes every page believe that it has the focus and can be seen, which in a real window is for the window to
 * say. Gives an address that leads to the browser without that command.
 */
export async function withRealFocus(browserAddress: string): Promise<string> {
  const server = new WebSocketServer({ host: '127.0.0.1', port: 0 })
  await once(server, 'listening')
  server.once('connection', (client) => {
    server.close()
    const browser = new WebSocket(browserAddress)
    const isOpen = once(browser, 'open')
    client.on('message', async (data: Buffer) => {
      const text = data.toString()
      const { id, sessionId, method } = JSON.parse(text) as { id: number; sessionId?: string; method: string }
      if (method === command) return client.send(JSON.stringify({ id, sessionId, result: {} }))
      await isOpen
      browser.send(text)
    })
    browser.on('message', (data: Buffer) => client.send(data.toString()))
    client.on('close', () => browser.close())
    browser.on('close', () => client.close())
    browser.on('error', () => client.close())
  })
  return `ws://127.0.0.1:${(server.address() as AddressInfo).port}`
}
