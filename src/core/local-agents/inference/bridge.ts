import type { IncomingMessage, ServerResponse } from 'node:http'
import { pipeline } from 'node:stream/promises'
import { readBody } from '#machine/own-server.ts'
import { isObject, type JsonObject } from '#shared/checks.ts'
import { limitSilence, type SilenceLimit } from '../../service/silence-limit.ts'
import { startLoopbackServer } from '../loopback-server.ts'

const mostRequests = 8
const largestBody = 4 * 1024 * 1024
const usualSilenceMs = 180_000

export interface InferenceBridge {
  readonly endpoint: string
  readonly token: string
  close(): Promise<void>
}

interface InferenceBridgeOptions {
  readonly api: 'responses' | 'chat/completions'
  readonly model: string
  forward(body: JsonObject, signal: AbortSignal): Promise<Response>
  /** After so long without a piece of the answer, none is expected any more. */
  readonly silenceLimitMs?: number
}

const ownTexts: Readonly<Record<number, string>> = {
  401: 'Quillmar sign-in expired',
  402: 'Quillmar inference requires token credit',
  403: 'Quillmar sign-in expired',
  429: 'Quillmar inference rate limit',
}

/** A number of seconds, or a date in the one form that every client reads. */
const isRetryAfter = (value: string | null): value is string =>
  value !== null && value.length <= 64 && (/^\d{1,10}$/.test(value) || new Date(value).toUTCString() === value)

function refuse(response: ServerResponse, status: number): void {
  // What was not read of the request would be taken for the next one.
  response.writeHead(status, { connection: 'close' }).end()
}

/**
 * Model calls of the host, on their way to the service. The host knows only this address and its key, so it never sees
 * the sign-in.
 */
export async function createInferenceBridge(options: InferenceBridgeOptions): Promise<InferenceBridge> {
  const { api, model, forward, silenceLimitMs = usualSilenceMs } = options
  const closed = new AbortController()
  let running = 0

  async function passOn(
    request: IncomingMessage,
    response: ServerResponse,
    silence: SilenceLimit,
    signal: AbortSignal,
  ): Promise<void> {
    const content = await readBody(request, largestBody)
    if (!content) return refuse(response, 413)
    const body: unknown = JSON.parse(content.toString())
    const messages = isObject(body) && (api === 'responses' ? body.input : body.messages)
    if (!isObject(body) || body.model !== model || !Array.isArray(messages)) return refuse(response, 422)

    const answer = silence.heard(await forward(body, signal))
    if (!answer.ok) {
      await answer.body?.cancel()
      const message = (api === 'responses' && ownTexts[answer.status]) || `Provider returned HTTP ${answer.status}`
      const retryAfter = api === 'chat/completions' && answer.status === 429 ? answer.headers.get('retry-after') : null
      response
        .writeHead(answer.status, {
          'content-type': 'application/json',
          ...(isRetryAfter(retryAfter) && { 'retry-after': retryAfter }),
        })
        .end(JSON.stringify({ error: { message } }))
      return
    }
    response.writeHead(answer.status, { 'content-type': answer.headers.get('content-type') ?? 'application/json' })
    response.flushHeaders()
    if (answer.body) await pipeline(answer.body, response, { signal })
    else response.end()
  }

  const server = await startLoopbackServer({
    path: `/v1/${api}`,
    requestTimeoutMs: 30_000,
    unavailable: 'Local inference bridge could not start',
    async answer(request, response) {
      if (request.method !== 'POST') return refuse(response, 403)
      if (running >= mostRequests) return refuse(response, 429)
      running += 1
      // The response ends with the connection; the request does so as soon as its body has been read.
      const ended = new AbortController()
      response.once('close', () => ended.abort())
      const silence = limitSilence(silenceLimitMs)
      try {
        await passOn(request, response, silence, AbortSignal.any([ended.signal, closed.signal, silence.signal]))
      } finally {
        silence.end()
        running -= 1
      }
    },
    // To the host this is a broken line too, and no fault of the model's server.
    failed: (_, response) => void response.destroy(),
  })
  return {
    endpoint: `http://127.0.0.1:${server.port}/v1`,
    token: server.token,
    close() {
      closed.abort()
      return server.close()
    },
  }
}
