import { once } from 'node:events'
import { Agent, type IncomingMessage, request as httpRequest } from 'node:http'
import { request as httpsRequest } from 'node:https'
import { isLoopbackHost } from '#shared/web-address.ts'

export interface PostOptions {
  readonly key: string | null
  readonly signal: AbortSignal
  readonly accept?: string
}

/** Nothing arrived for so long: a model that loads or thinks needs minutes, a dead line for ever. */
const silenceLimitMs = 10 * 60_000

/** With an agent of its own, calls to this computer never go to the proxy that the environment may name. */
const direct = new Agent({ keepAlive: false })

/** Follows no redirect, so a key goes only where the person sent it. The answer must be read to its end or destroyed. */
export async function postJson(url: string, value: unknown, options: PostOptions): Promise<IncomingMessage> {
  const { key, signal, accept = 'application/json' } = options
  const target = new URL(url)
  const body = Buffer.from(JSON.stringify(value))
  const send = target.protocol === 'https:' ? httpsRequest : httpRequest
  const request = send(target, {
    method: 'POST',
    signal,
    timeout: silenceLimitMs,
    ...(target.protocol === 'http:' && isLoopbackHost(target.hostname) && { agent: direct }),
    headers: {
      accept,
      'content-type': 'application/json',
      'content-length': body.length,
      ...(key !== null && { authorization: `Bearer ${key}` }),
    },
  })
  request.on('timeout', () => request.destroy(new Error('No answer')))
  request.end(body)
  const [response] = (await once(request, 'response')) as [IncomingMessage]
  // From here on a fault belongs to the answer, and must not end the process.
  request.on('error', () => undefined)
  return response
}

/** The beginning of a small answer. */
export async function readText(response: IncomingMessage, maxLength: number): Promise<string> {
  let text = ''
  response.setEncoding('utf8')
  for await (const piece of response as AsyncIterable<string>) {
    text += piece
    if (text.length > maxLength) break
  }
  return text.slice(0, maxLength)
}
