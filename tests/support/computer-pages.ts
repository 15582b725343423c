import { once } from 'node:events'
import { WebSocket } from 'ws'
import { pause } from '#shared/clock.ts'
import { createDevToolsCalls, type DevToolsCall } from '#shared/devtools/calls.ts'

export interface ComputerPage {
  readonly targetId: string
  /** The value of an expression there. */
  read(expression: string): Promise<unknown>
  /** Leaves it to others. */
  leave(): Promise<unknown>
}

/** A second pair of eyes on the browser of an agent's computer. */
export interface ComputerPages {
  readonly call: DevToolsCall
  /** Opens a page with this content. */
  open(body: string): Promise<ComputerPage>
}

export async function watchPages(host: string): Promise<ComputerPages> {
  const socket = new WebSocket(`ws://${host}/vnc?view=browser`)
  const { call, receive } = createDevToolsCalls({
    send: (text) => socket.send(text),
    onEvent: () => undefined,
    timeout: { ms: 60_000, message: 'The browser does not answer.' },
  })
  socket.on('message', (data: Buffer) => receive(data.toString()))
  await once(socket, 'open')
  return {
    call,
    async open(body) {
      const url = `data:text/html,${encodeURIComponent(`<!doctype html><title>Test</title>${body}`)}`
      const { targetId } = await call('Target.createTarget', { url })
      const { sessionId } = await call('Target.attachToTarget', { targetId, flatten: true })
      const read = async (expression: string) => {
        const { result } = await call('Runtime.evaluate', { expression, returnByValue: true }, sessionId)
        return result.value as unknown
      }
      // It begins as an empty page, which forgets what it was told.
      while ((await read('document.title + document.readyState')) !== 'Testcomplete') await pause(50)
      return {
        targetId,
        read,
        leave: () => call('Target.detachFromTarget', { sessionId }),
      }
    },
  }
}
