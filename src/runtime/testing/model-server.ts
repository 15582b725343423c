import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { createServer as createSecureServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { pause } from '#shared/clock.ts'

export interface ModelQuestion {
  readonly authorization: string | undefined
  readonly body: {
    readonly model: string
    readonly instructions?: string
    readonly input: readonly { readonly role?: string; readonly type?: string; readonly content?: unknown }[]
    readonly tools?: readonly { readonly name: string }[]
  }
}

/** What the model does with one question. */
export interface ModelAnswer {
  readonly pieces?: readonly string[]
  readonly everyMs?: number
  /** Breaks the line after so many pieces. */
  readonly cutAfter?: number
  readonly call?: { readonly name: string } & ({ readonly arguments: unknown } | { readonly text: string })
  /** The answer ends at the model's own limit. */
  readonly isCut?: boolean
  /** Declines with this status in place of all that; with 0 only after it has begun to answer. */
  readonly status?: number
  readonly code?: string
  readonly retryAfter?: string
}

export interface ModelServer {
  /** For an inference connection. */
  readonly endpoint: string
  readonly questions: readonly ModelQuestion[]
  /** Questions whose asker went away before the end. */
  readonly abandoned: () => number
  close(): Promise<void>
}

const lastText = ({ body }: ModelQuestion): string => {
  const content = body.input.at(-1)?.content
  return typeof content === 'string' ? content : JSON.stringify(content ?? '').slice(0, 200)
}

/** Says again what it was told, word by word. */
export const echo = (question: ModelQuestion): ModelAnswer => ({
  pieces: `You said: ${lastText(question)}`.split(/(?<=\s)/),
  everyMs: 30,
})

async function stream(response: ServerResponse, answer: ModelAnswer): Promise<void> {
  const { pieces = [], everyMs = 0, cutAfter, call, isCut = false, status, code } = answer
  const send = (type: string, members: object) =>
    response.write(`event: ${type}\ndata: ${JSON.stringify({ type, ...members })}\n\n`)
  const id = randomUUID()
  const message = { type: 'message', role: 'assistant', id: `message-${id}` }
  response.writeHead(200, { 'content-type': 'text/event-stream' })
  send('response.created', { response: { id, status: 'in_progress' } })
  if (pieces.length > 0) send('response.output_item.added', { item: { ...message, content: [] } })
  for (const [place, delta] of pieces.entries()) {
    if (place === cutAfter) return void response.destroy()
    send('response.output_text.delta', { item_id: message.id, delta })
    if (everyMs > 0) await pause(everyMs)
    if (response.destroyed) return
  }
  if (pieces.length > 0) {
    const content = [{ type: 'output_text', text: pieces.join('') }]
    send('response.output_item.done', { item: { ...message, content } })
  }
  if (call) {
    const item =
      'text' in call
        ? { type: 'custom_tool_call', input: call.text }
        : { type: 'function_call', arguments: JSON.stringify(call.arguments) }
    send('response.output_item.done', { item: { ...item, call_id: `call-${id}`, name: call.name } })
  }
  if (status === 0) send('response.failed', { response: { error: { message: 'Declined', code } } })
  else if (isCut) send('response.incomplete', { response: { incomplete_details: { reason: 'max_output_tokens' } } })
  else {
    const usage = { input_tokens: 1, output_tokens: 1, total_tokens: 2 }
    send('response.completed', { response: { id, status: 'completed', usage } })
  }
  response.end()
}

async function readQuestion(request: IncomingMessage): Promise<ModelQuestion> {
  const chunks: Buffer[] = []
  for await (const chunk of request as AsyncIterable<Buffer>) chunks.push(chunk)
  const body = JSON.parse(Buffer.concat(chunks).toString()) as ModelQuestion['body']
  return { authorization: request.headers.authorization, body }
}

/** A server that speaks as providers do, with a model that does what it is told. */
export async function startModelServer(
  answer: (question: ModelQuestion) => ModelAnswer = echo,
  { port = 0, tls }: { readonly port?: number; readonly tls?: { readonly key: string; readonly cert: string } } = {},
): Promise<ModelServer> {
  const questions: ModelQuestion[] = []
  let abandoned = 0

  async function respond(request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (request.method !== 'POST' || request.url !== '/v1/responses') return void response.writeHead(404).end()
    const question = await readQuestion(request)
    questions.push(question)
    const planned = answer(question)
    response.on('close', () => {
      if (!response.writableFinished && planned.cutAfter === undefined) abandoned++
    })
    if (!planned.status) return stream(response, planned)
    const headers = planned.retryAfter === undefined ? {} : { 'retry-after': planned.retryAfter }
    response.writeHead(planned.status, { 'content-type': 'application/json', ...headers })
    response.end(JSON.stringify({ error: { message: 'Declined', code: planned.code ?? null } }))
  }

  const listener = (request: IncomingMessage, response: ServerResponse) =>
    void respond(request, response).catch(() => response.destroy())
  const server = tls ? createSecureServer(tls, listener) : createServer(listener)
  server.listen(port, '127.0.0.1')
  await once(server, 'listening')
  const origin = tls ? 'https://localhost' : 'http://127.0.0.1'
  return {
    endpoint: `${origin}:${(server.address() as AddressInfo).port}/v1`,
    questions,
    abandoned: () => abandoned,
    async close() {
      server.closeAllConnections()
      await new Promise((resolve) => server.close(resolve))
    },
  }
}

if (import.meta.main) {
  const { endpoint } = await startModelServer(echo, { port: Number(process.argv[2] ?? 0) })
  console.log(`A model that echoes answers at ${endpoint}`)
}
