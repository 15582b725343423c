import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { resolve } from 'node:path'
import { text as readText } from 'node:stream/consumers'
import { type Browser, chromium, type Page } from 'playwright-core'
import { type WebSocket, WebSocketServer } from 'ws'

export interface VoiceScript {
  /** What is understood of any speech. */
  readonly question: string
  readonly greeting: string
  readonly wordMs: number
}

export interface VoiceProvider {
  readonly origin: string
  /** Samples that came in for transcription, of each session. */
  readonly heard: readonly { readonly samples: number; readonly frames: number }[]
  /** The pages at the other end of the calls. */
  readonly calls: readonly Page[]
  close(): Promise<void>
}

const credential = /^voice[-_]/
const credentialProtocol = 'openai-insecure-api-key.'

const demo: VoiceScript = {
  question: 'What did the slow fares cost us?',
  greeting: 'Hello. What would you like to work on?',
  wordMs: 180,
}

function transcribe(socket: WebSocket, { question }: VoiceScript, heard: { samples: number; frames: number }): void {
  const send = (event: object) => socket.send(JSON.stringify(event))
  socket.on('message', (data: Buffer) => {
    const event = JSON.parse(data.toString()) as { type: string; audio?: string }
    if (event.type === 'input_audio_buffer.append') {
      heard.samples += Buffer.from(event.audio ?? '', 'base64').length / 2
      heard.frames++
    }
    if (event.type !== 'input_audio_buffer.commit') return
    send({ type: 'input_audio_buffer.committed', item_id: 'item' })
    setTimeout(() => {
      send({ type: 'conversation.item.input_audio_transcription.completed', item_id: 'item', transcript: question })
    }, 400)
  })
  send({ type: 'transcription_session.created' })
}

/** Stands in for the provider of speech: it understands one question, and answers calls from a browser of its own. */
export async function startVoiceProvider(options: Partial<VoiceScript> = {}): Promise<VoiceProvider> {
  const script = { ...demo, ...options }
  const heard: { samples: number; frames: number }[] = []
  const calls: Page[] = []
  let browser: Promise<Browser> | null = null

  async function answerCall(offer: string): Promise<string> {
    browser ??= chromium.launch({
      executablePath: process.env.QUILLMAR_CHROMIUM ?? '/usr/bin/chromium',
      args: ['--autoplay-policy=no-user-gesture-required', '--disable-features=WebRtcHideLocalIpsWithMdns'],
    })
    const page = await (await browser).newPage()
    calls.push(page)
    await page.addScriptTag({ path: resolve(import.meta.dirname, 'model-page.js') })
    return page.evaluate(`answerCall(${JSON.stringify(offer)}, ${JSON.stringify(script)})`)
  }

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    response.setHeader('Access-Control-Allow-Origin', request.headers.origin ?? '*')
    response.setHeader('Access-Control-Allow-Headers', 'authorization, content-type')
    if (request.method === 'OPTIONS') return void response.writeHead(204).end()
    const token = /^Bearer (.+)$/.exec(request.headers.authorization ?? '')?.[1] ?? ''
    if (request.method !== 'POST' || request.url !== '/v1/realtime/calls') return void response.writeHead(404).end()
    if (!credential.test(token)) return void response.writeHead(401).end()
    const sdp = await answerCall(await readText(request))
    response.writeHead(201, { 'Content-Type': 'application/sdp' }).end(sdp)
  }

  const server = createServer((request, response) => {
    answer(request, response).catch((error: unknown) => {
      console.error(error)
      response.writeHead(500).end()
    })
  })
  const sockets = new WebSocketServer({
    server,
    path: '/v1/realtime',
    handleProtocols: (protocols) => protocols.has('realtime') && 'realtime',
    verifyClient: ({ req }: { req: IncomingMessage }) =>
      (req.headers['sec-websocket-protocol'] ?? '')
        .split(/, */)
        .some((name) => name.startsWith(credentialProtocol) && credential.test(name.slice(credentialProtocol.length))),
  })
  sockets.on('connection', (socket) => {
    const session = { samples: 0, frames: 0 }
    heard.push(session)
    transcribe(socket, script, session)
  })
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  return {
    origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    heard,
    calls,
    async close() {
      for (const socket of sockets.clients) socket.terminate()
      server.close()
      server.closeAllConnections()
      await (await browser)?.close()
    },
  }
}
