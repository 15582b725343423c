import type { IncomingMessage } from 'node:http'
import { createParser } from 'eventsource-parser'
import { isObject, type JsonObject } from '#shared/checks.ts'
import { object, parseJson, text } from '#shared/readers.ts'
import { postJson, readText } from '../post-json.ts'

export interface ToolCall {
  readonly id: string
  readonly name: string
  /** JSON, as the model wrote it. */
  readonly arguments: string
}

export type ModelEvent =
  | { readonly kind: 'text'; readonly text: string }
  | { readonly kind: 'call'; readonly call: ToolCall }
  /** One message of the answer is complete; another one may follow. */
  | { readonly kind: 'break'; readonly text: string }
  /** `isCut`: the answer ended at the model's limit. */
  | { readonly kind: 'end'; readonly isCut: boolean }

/** The model's server declined, before or amid its answer. */
export class ModelRefusal extends Error {
  override readonly name = 'ModelRefusal'
  readonly status: number
  readonly code: string | undefined
  readonly retryAfter: string | undefined

  constructor(status: number, code?: string, retryAfter?: string) {
    // Never the server's own words: some repeat the key.
    super(`The model's server answered ${status}${code ? ` (${code})` : ''}`)
    this.status = status
    this.code = code
    this.retryAfter = retryAfter
  }
}

/** Nobody answered, or the line broke before the answer had ended. */
export class LostAnswer extends Error {
  override readonly name = 'LostAnswer'
}

const largestEvent = 16 * 1024 * 1024
const largestRefusal = 65_536

const codeOf = (value: unknown): string | undefined => {
  const code = text(object(value)?.code)
  return code && /^[\w.-]{1,64}$/.test(code) ? code : undefined
}

async function refusalOf(response: IncomingMessage): Promise<ModelRefusal> {
  const answer = object(parseJson(await readText(response, largestRefusal).catch(() => '')))
  return new ModelRefusal(response.statusCode ?? 0, codeOf(answer?.error), response.headers['retry-after'])
}

const messageText = (item: JsonObject): string =>
  Array.isArray(item.content) ? item.content.map((part) => text(object(part)?.text) ?? '').join('') : ''

/** Tells the events of one answer apart. Texts are taken piece by piece, or whole from a server that sends no pieces. */
function createEventReader(): (event: JsonObject) => ModelEvent | null {
  let textOfItem = ''
  return (event) => {
    const item = object(event.item)
    const response = object(event.response)
    switch (event.type) {
      case 'response.output_text.delta':
      case 'response.refusal.delta': {
        const piece = text(event.delta) ?? ''
        textOfItem += piece
        return { kind: 'text', text: piece }
      }
      case 'response.output_item.done': {
        if (item?.type === 'function_call') {
          const call = {
            id: text(item.call_id) ?? '',
            name: text(item.name) ?? '',
            arguments: text(item.arguments) ?? '',
          }
          return { kind: 'call', call }
        }
        if (item?.type !== 'message') return null
        const missed = textOfItem ? '' : messageText(item)
        textOfItem = ''
        return { kind: 'break', text: missed }
      }
      case 'response.completed':
        return { kind: 'end', isCut: false }
      case 'response.incomplete':
        if (object(response?.incomplete_details)?.reason === 'max_output_tokens') return { kind: 'end', isCut: true }
        throw new ModelRefusal(0, 'incomplete')
      case 'response.failed':
        throw new ModelRefusal(0, codeOf(response?.error))
      case 'error':
        throw new ModelRefusal(0, codeOf(event.error) ?? codeOf(event))
      default:
        return null
    }
  }
}

export interface ModelRequest {
  readonly endpoint: string
  readonly key: string | null
  readonly body: JsonObject
  readonly signal: AbortSignal
}

const lost: (cause?: unknown) => never = (cause) => {
  throw new LostAnswer('The line to the model broke', { cause })
}

async function* piecesOf(response: IncomingMessage): AsyncGenerator<string> {
  try {
    yield* response.setEncoding('utf8') as AsyncIterable<string>
  } catch (error) {
    lost(error)
  }
}

/** Asks once. Fails when the line breaks before the answer has ended. */
export async function* askModel({ endpoint, key, body, signal }: ModelRequest): AsyncGenerator<ModelEvent> {
  const url = `${endpoint.replace(/\/+$/, '')}/responses`
  const response = await postJson(url, body, { key, signal, accept: 'text/event-stream' }).catch(lost)
  try {
    if (response.statusCode !== 200) throw await refusalOf(response)
    const read = createEventReader()
    const found: ModelEvent[] = []
    const parser = createParser({
      maxBufferSize: largestEvent,
      onEvent({ data }) {
        const event = parseJson(data)
        const known = isObject(event) ? read(event) : null
        if (known) found.push(known)
      },
      onError(error) {
        if (error.type === 'max-buffer-size-exceeded') throw error
      },
    })
    for await (const piece of piecesOf(response)) {
      parser.feed(piece)
      for (const event of found.splice(0)) {
        yield event
        if (event.kind === 'end') return
      }
    }
    lost()
  } finally {
    response.destroy()
  }
}
