import { once } from 'node:events'
import { WebSocket } from 'ws'
import { createDevToolsCalls } from '#shared/devtools/calls.ts'

/** A still image of the page that the browser shows. */
export async function picturePage(browserAddress: string): Promise<Buffer> {
  const socket = new WebSocket(browserAddress)
  const { call, receive } = createDevToolsCalls({
    send: (text) => socket.send(text),
    onEvent: () => undefined,
    timeout: { ms: 5000, message: 'The browser does not answer.' },
  })
  socket.on('message', (data: Buffer) => receive(data.toString()))
  try {
    await once(socket, 'open')
    const { targetInfos } = await call('Target.getTargets')
    const page = targetInfos.find(({ type }) => type === 'page')
    if (!page) throw new Error('There is no page.')
    const { sessionId } = await call('Target.attachToTarget', { targetId: page.targetId, flatten: true })
    const { data } = await call('Page.captureScreenshot', { format: 'jpeg', quality: 80 }, sessionId)
    return Buffer.from(data, 'base64')
  } finally {
    socket.close()
  }
}
