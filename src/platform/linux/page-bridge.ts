import type { PageCall, PageScript } from '../contract.ts'
import type { DevToolsSession } from '../devtools/connection.ts'
import type { PageDeliveries } from './page-deliveries.ts'
import { connectPage, type DownMessage, type PageConnection, type PageEvent } from './page-scripts/connect-page.ts'
import { packMessage, unpackMessage } from './page-scripts/message-packing.ts'

export interface PageBridge {
  /** The page's own code must not have started yet. */
  install(script: PageScript): Promise<unknown>
  handleCalls(handler: (call: PageCall) => Promise<unknown>): void
  send(event: string, payload: unknown): void
}

export interface PageBridgeOptions {
  readonly session: DevToolsSession
  readonly pageId: string
  readonly pageOrigin: string
  readonly deliveries: PageDeliveries
}

/** One global object of one document: the page's own, a frame's, or another world of either. */
interface Context {
  readonly uniqueId: string
  readonly frameId: string
  readonly isMainFrame: boolean
  readonly uploads: Map<number, Upload>
}

interface Upload {
  readonly bytes: Uint8Array
  readonly textLength: number
  filled: number
}

interface ContextDescription {
  readonly id: number
  readonly uniqueId: string
  readonly auxData: { readonly frameId: string; readonly isDefault: boolean }
}

type Header = { readonly id: number } & (
  | { readonly text: string }
  | { readonly length: number; readonly textLength: number }
)

const binding = 'desktopRuntimeCall'
const receiver = 'desktopRuntimeReceive'
/** Larger messages to the core go in pieces: one large one takes several times as long. */
const pieceSize = 192 * 1024
/** The page fetches larger messages: the browser compiles what it is sent directly. */
const largestDirect = 96 * 1024
/** Over 100 MB at once break the pipe. */
const fetchedPieceSize = 768 * 1024
const largestUpload = 512 * 1024 * 1024
/** Events that come faster than the display draws go together: in the page, each message has its price. */
const eventPauseMs = 12

export function createPageBridge({ session, pageId, pageOrigin, deliveries }: PageBridgeOptions): PageBridge {
  const contexts = new Map<number, Context>()
  const frameAddresses = new Map<string, string>()
  let page: Context | null = null
  let handler: (call: PageCall) => Promise<unknown> = () => Promise.reject(new Error('The application is starting'))

  const isCurrent = (context: Context) => [...contexts.values()].includes(context)

  const deliver = (context: Context, id: number | null, message: DownMessage) => {
    const packed = packMessage(message)
    const size = packed.parts.reduce((sum, part) => sum + part.byteLength, packed.text.length)
    const { text, parts } = size <= largestDirect ? packed : packMessage(deliveries.add(id, packed))
    session
      .send('Runtime.callFunctionOn', {
        functionDeclaration: `function (text, bytes) { globalThis.${receiver}?.(text, bytes) }`,
        arguments: [{ value: text }, { value: Buffer.concat(parts).toString('base64') }],
        uniqueContextId: context.uniqueId,
        silent: true,
      })
      // The document may be gone by now, and nobody waits there any more.
      .catch(() => undefined)
  }

  let events: PageEvent[] = []
  let eventPause: ReturnType<typeof setTimeout> | undefined
  const sendEvents = () => {
    clearTimeout(eventPause)
    eventPause = undefined
    if (!page || events.length === 0) return
    const message = { events }
    events = []
    deliver(page, null, message)
    eventPause = setTimeout(sendEvents, eventPauseMs)
  }
  /** Those of an earlier document are not for the next one. */
  const setPage = (next: Context | null) => {
    page = next
    events = []
  }

  const answer = async (context: Context, id: number, text: string, bytes?: Uint8Array) => {
    const reply = (message: DownMessage) => {
      // What happened before the answer is heard before it.
      sendEvents()
      if (isCurrent(context)) deliver(context, id, message)
    }
    try {
      const call = unpackMessage(text, bytes) as { operation: string; args: unknown[] }
      if (typeof call.operation !== 'string' || !Array.isArray(call.args)) throw new Error('Malformed message')
      const result = await handler({
        operation: call.operation,
        arguments: call.args,
        caller: {
          pageId,
          isMainFrame: context.isMainFrame,
          frameAddress: frameAddresses.get(context.frameId) ?? '',
          isCurrent: () => isCurrent(context),
        },
      })
      // Inside, since a result that cannot be sent is a failure too.
      reply({ id, result: result ?? null })
    } catch (error) {
      const { message: reason, kind } = error as Partial<Error> & { kind?: unknown }
      reply({ id, error: { message: reason ?? String(error), ...(typeof kind === 'string' && { kind }) } })
    }
  }

  const fail = (context: Context, id: number, message: string) => deliver(context, id, { id, error: { message } })

  const receivePiece = (context: Context, payload: string) => {
    const space = payload.indexOf(' ')
    const id = Number(payload.slice(0, space))
    const upload = context.uploads.get(id)
    if (!upload) return
    upload.filled += upload.bytes.subarray(upload.filled).setFromBase64(payload.slice(space + 1)).written
    if (upload.filled < upload.bytes.byteLength) return
    context.uploads.delete(id)
    const text = Buffer.from(upload.bytes.buffer, 0, upload.textLength).toString()
    void answer(context, id, text, upload.bytes.subarray(upload.textLength))
  }

  const receive = (context: Context, payload: string) => {
    if (!payload.startsWith('{')) return receivePiece(context, payload)
    const header = JSON.parse(payload) as Header
    if ('text' in header) return void answer(context, header.id, header.text)
    if (!(header.length <= largestUpload)) return fail(context, header.id, 'Too much data at once')
    context.uploads.set(header.id, {
      bytes: new Uint8Array(header.length),
      textLength: header.textLength,
      filled: 0,
    })
  }

  session.on<{ context: ContextDescription }>('Runtime.executionContextCreated', ({ context: description }) => {
    const { frameId, isDefault } = description.auxData
    const isMainFrame = isDefault && frameId === pageId
    const context = { uniqueId: description.uniqueId, frameId, isMainFrame, uploads: new Map() }
    contexts.set(description.id, context)
    if (isMainFrame) setPage(context)
  })
  const forget = (id: number) => {
    if (contexts.get(id) === page) setPage(null)
    contexts.delete(id)
  }
  session.on<{ executionContextId: number }>('Runtime.executionContextDestroyed', (event) =>
    forget(event.executionContextId),
  )
  session.on('Runtime.executionContextsCleared', () => {
    contexts.clear()
    deliveries.clear()
    setPage(null)
  })
  session.on<{ frame: { id: string; url: string } }>('Page.frameNavigated', ({ frame }) =>
    frameAddresses.set(frame.id, frame.url),
  )
  session.on<{ frameId: string; url: string }>('Page.navigatedWithinDocument', ({ frameId, url }) =>
    frameAddresses.set(frameId, url),
  )
  session.on<{ frameId: string }>('Page.frameDetached', ({ frameId }) => frameAddresses.delete(frameId))
  session.on<{ name: string; payload: string; executionContextId: number }>('Runtime.bindingCalled', (event) => {
    const context = contexts.get(event.executionContextId)
    if (event.name !== binding || !context) return
    try {
      receive(context, event.payload)
    } catch {
      // Only a page that speaks past our own script sends this; it gets no answer.
      return
    }
  })

  return {
    install(script) {
      const connection: PageConnection = { pageOrigin, binding, receiver, pieceSize, fetchedPieceSize }
      const install = `(transport) => (${String(script.install)})(transport, ${JSON.stringify(script.start ?? null)})`
      const parts = [JSON.stringify(connection), String(packMessage), String(unpackMessage), install]
      return Promise.all([
        session.send('Runtime.addBinding', { name: binding }),
        session.send('Page.addScriptToEvaluateOnNewDocument', {
          source: `(${String(connectPage)})(${parts.join(', ')})`,
        }),
      ])
    },
    handleCalls(next) {
      handler = next
    },
    send(event, payload) {
      if (!page) return
      events.push({ event, payload: payload ?? null })
      if (eventPause === undefined) sendEvents()
    },
  }
}
