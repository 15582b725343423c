import WebSocket from 'ws'
import {
  createDevToolsCalls,
  type DevToolsEvent,
  type DevToolsMethod,
  type DevToolsParams,
  type DevToolsResult,
} from '#shared/devtools/calls.ts'
import { closedMessage } from './messages.ts'

/** All that is ever asked of the person's browser. Whatever reads cookies, passwords or files is not among it. */
export const cdpMethodAllowList = [
  'Target.getTargets',
  'Target.getTargetInfo',
  'Target.createTarget',
  'Target.attachToTarget',
  'Target.detachFromTarget',
  'Target.closeTarget',
  'Target.activateTarget',
  'Inspector.enable',
  'Inspector.disable',
  'Page.enable',
  'Page.getFrameTree',
  'Page.createIsolatedWorld',
  'Page.addScriptToEvaluateOnNewDocument',
  'Page.navigate',
  'Page.reload',
  'Page.getNavigationHistory',
  'Page.navigateToHistoryEntry',
  'Page.captureScreenshot',
  'Page.bringToFront',
  'Page.getLayoutMetrics',
  'Runtime.enable',
  'Runtime.evaluate',
  'Runtime.addBinding',
  'Input.dispatchMouseEvent',
  'Input.dispatchKeyEvent',
  'Input.insertText',
] as const satisfies readonly DevToolsMethod[]

export type CdpMethod = (typeof cdpMethodAllowList)[number]

export interface CdpClient {
  send<Method extends CdpMethod>(
    method: Method,
    params?: DevToolsParams<Method>,
    sessionId?: string,
    timeoutMs?: number,
  ): Promise<DevToolsResult<Method>>
  /** Answers what removes the handler. */
  listen(handler: (event: DevToolsEvent) => void): () => void
  closed(): boolean
  close(): void
  onClose(handler: () => void): void
}

interface ClientOptions {
  /** The browser may first ask the person. */
  readonly timeoutMs?: number
}

const answerTimeoutMs = 20_000

export function connectCdp(endpoint: string, { timeoutMs = 35_000 }: ClientOptions = {}): Promise<CdpClient> {
  const socket = new WebSocket(endpoint, { perMessageDeflate: false })
  const handlers = new Set<(event: DevToolsEvent) => void>()
  const closeHandlers: (() => void)[] = []
  let isClosed = false
  const { call, receive, failAll } = createDevToolsCalls({
    send: (text) => socket.send(text),
    onEvent: (event) => handlers.forEach((handler) => handler(event)),
    timeout: { ms: answerTimeoutMs, message: 'Your browser did not answer in time.' },
    refusal: 'Your browser refused that.',
  })

  const client: CdpClient = {
    async send(method, params, sessionId, limitMs) {
      if (!cdpMethodAllowList.includes(method)) throw new Error(`${String(method)} is not allowed`)
      if (isClosed) throw new Error(closedMessage)
      return call(method, params, sessionId, limitMs)
    },
    listen(handler) {
      handlers.add(handler)
      return () => void handlers.delete(handler)
    },
    closed: () => isClosed,
    close() {
      if (isClosed) return
      isClosed = true
      failAll(closedMessage)
      for (const handler of closeHandlers) handler()
      socket.close()
    },
    onClose: (handler) => void closeHandlers.push(handler),
  }

  return new Promise((resolve, reject) => {
    const fail = (message: string) => {
      reject(new Error(message))
      client.close()
    }
    const timer = setTimeout(() => fail('Your browser did not allow the connection in time.'), timeoutMs)
    socket.on('open', () => {
      clearTimeout(timer)
      resolve(client)
    })
    socket.on('message', (data, isBinary) => {
      if (!isBinary) receive((data as Buffer).toString())
    })
    // A close follows.
    socket.on('error', () => undefined)
    socket.on('close', () => {
      clearTimeout(timer)
      fail('Your browser refused the connection.')
    })
  })
}
