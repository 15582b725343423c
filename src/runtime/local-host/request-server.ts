import { createServer, type Server, type ServerResponse } from 'node:http'
import { hasBearer, readBody } from '#machine/own-server.ts'
import { isDamaged } from '#machine/private-database.ts'
import { isObject } from '#shared/checks.ts'
import { isLocalHostMethod, type LocalHostMethod } from '#shared/local-agents/methods.ts'
import { parseJson } from '#shared/readers.ts'
import type { MethodHandlers } from './methods/method.ts'
import { Refusal } from './refusal.ts'
import { isDiskFull } from './storage/catalog.ts'

const largestRequest = 4 * 1024 * 1024

function answerWith(response: ServerResponse, status: number, value?: unknown): void {
  const body = value === undefined ? '' : JSON.stringify(value)
  response.writeHead(status, { 'content-type': 'application/json', 'content-length': Buffer.byteLength(body) })
  response.end(body)
}

function readEnvelope(body: Buffer): { readonly method: LocalHostMethod; readonly input: unknown } {
  const envelope = parseJson(body.toString())
  if (!isObject(envelope) || envelope.version !== 1 || !isLocalHostMethod(envelope.method)) {
    throw new Refusal('The Local agents do not know this request')
  }
  return { method: envelope.method, input: envelope.input }
}

/** What the person is told of a fault that is none of ours. */
function reasonOf(error: unknown, input: unknown): string | null {
  if (isDiskFull(error)) return 'The disk of this computer is full'
  const isOfConversation = isObject(input) && 'threadId' in input
  return isDamaged(error) && isOfConversation ? 'This conversation is damaged on the disk of this computer' : null
}

/** Answers whoever can read the profile's key. `noticed` hears of each request. */
export function createRequestServer(
  key: string,
  methods: MethodHandlers,
  noticed: (method: LocalHostMethod) => void,
): Server {
  async function answer(body: Buffer): Promise<{ readonly status: number; readonly value?: unknown }> {
    let input: unknown
    try {
      const request = readEnvelope(body)
      input = request.input
      noticed(request.method)
      return { status: 200, value: { result: (await methods[request.method](input)) ?? null } }
    } catch (error) {
      if (error instanceof Refusal) return { status: 400, value: { error: error.message } }
      console.error(error)
      const reason = reasonOf(error, input)
      return reason === null ? { status: 500 } : { status: 400, value: { error: reason } }
    }
  }

  return createServer({ headersTimeout: 5_000, requestTimeout: 30_000 }, (request, response) => {
    void (async () => {
      if (!hasBearer(request, key)) return answerWith(response, 403)
      if (request.url !== '/local-agent') return answerWith(response, 404)
      if (request.method !== 'POST') return answerWith(response, 405)
      const body = await readBody(request, largestRequest)
      if (!body) {
        response.setHeader('connection', 'close')
        return answerWith(response, 413)
      }
      const { status, value } = await answer(body)
      answerWith(response, status, value)
    })().catch(() => response.destroy())
  })
}
