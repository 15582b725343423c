import type { ApiResult } from './api-error.ts'

export type ServiceMethod = 'GET' | 'POST' | 'PATCH' | 'PUT' | 'DELETE'
type QueryValue = string | number | boolean | readonly string[] | null | undefined
type AnswerKind = 'json' | 'text' | 'blob' | 'stream'

export interface ServiceCall {
  readonly method: ServiceMethod
  /** A template with its parameters in braces, such as `/agents/{agentId}`; relative to the organization unless it begins with `/api/v1/`. */
  readonly path: string
  readonly params?: object
  readonly query?: Readonly<Record<string, QueryValue>>
  readonly headers?: Readonly<Record<string, string | undefined>>
  /** Sent as JSON, but for bytes, which are sent as they are. */
  readonly body?: unknown
  readonly answer?: AnswerKind
  readonly signal?: AbortSignal
}

export interface SentRequest {
  readonly method: ServiceMethod
  readonly path: string
  readonly headers: Headers
  /** Absent for GET only. */
  readonly body?: string | Uint8Array<ArrayBuffer>
  readonly signal?: AbortSignal
}

export type SendRequest = (request: SentRequest) => Promise<Response>

const organizationPath = '/api/v1/organizations/{organizationId}'

/** One path segment. Encoding does not stop `.` and `..`, which would name the parent of what was meant. */
function pathSegment(name: string, value: unknown): string {
  const text = typeof value === 'string' || typeof value === 'number' ? String(value) : ''
  if (text === '' || text === '.' || text === '..') throw new Error(`Invalid service path: ${name}`)
  return encodeURIComponent(text)
}

export function servicePath({ path, params = {}, query = {} }: Pick<ServiceCall, 'path' | 'params' | 'query'>): string {
  const template = path.startsWith('/api/v1/') ? path : organizationPath + path
  const filled = template.replace(/\{(\w+)\}/g, (_, name: string) =>
    pathSegment(name, Object.hasOwn(params, name) ? (params as Record<string, unknown>)[name] : undefined),
  )
  const pairs = new URLSearchParams()
  for (const [name, value] of Object.entries(query)) {
    if (value === null || value === undefined) continue
    for (const item of Array.isArray(value) ? value : [value]) pairs.append(name, String(item))
  }
  return pairs.size > 0 ? `${filled}?${pairs.toString()}` : filled
}

export const unreadableAnswer = (cause?: unknown): Error =>
  new Error('The service’s answer could not be read. Try again.', { cause })

async function readAnswer(response: Response, kind: AnswerKind): Promise<unknown> {
  if (kind === 'stream') return response.body
  if (kind === 'blob') return response.blob()
  const text = await response.text()
  if (kind === 'text') return text
  if (text === '') return undefined
  try {
    return JSON.parse(text)
  } catch (cause) {
    const error = unreadableAnswer(cause)
    // The sign-in page of a guest network: the service has heard nothing of it, and another try helps.
    throw text.trimStart().startsWith('<') ? Object.assign(error, { kind: 'network' }) : error
  }
}

function parseErrorBody(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return text || null
  }
}

/** Every typed call of the service, from the page and from the core. HTTP failures come back in the result. */
export async function callService<T>(send: SendRequest, call: ServiceCall): Promise<ApiResult<T>> {
  const headers = new Headers()
  for (const [name, value] of Object.entries(call.headers ?? {})) if (value !== undefined) headers.set(name, value)
  const isRaw = call.body instanceof Uint8Array
  if (isRaw) headers.set('Content-Type', 'application/octet-stream')
  else if (call.body !== undefined) headers.set('Content-Type', 'application/json')
  const response = await send({
    method: call.method,
    path: servicePath(call),
    headers,
    ...(call.method === 'GET'
      ? {}
      : {
          body: isRaw
            ? (call.body as Uint8Array<ArrayBuffer>)
            : call.body === undefined
              ? ''
              : JSON.stringify(call.body),
        }),
    ...(call.signal && { signal: call.signal }),
  })
  if (response.ok) return { data: (await readAnswer(response, call.answer ?? 'json')) as T, response }
  return { error: parseErrorBody(await response.text()), response }
}
