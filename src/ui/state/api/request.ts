import { type ApiResult, assertApiOk, unwrapApiResult } from '#shared/api-error.ts'
import type { Reader } from '#shared/readers.ts'
import {
  callService,
  type SendRequest,
  type ServiceCall,
  type ServiceMethod,
  unreadableAnswer,
} from '#shared/service-call.ts'
import type { RequestHeaders } from './bridge-transport.ts'

export interface Call {
  /** Ends a read. What the person has decided is carried out, also when they leave before it is answered. */
  readonly signal?: AbortSignal | undefined
}

export interface OrganizationCall extends Call {
  readonly organizationId: string
}

export interface AgentCall extends OrganizationCall {
  readonly agentId: string
}

export interface ConversationCall extends AgentCall {
  readonly conversationId: string
}

/** Part of a list: the one that the cursor names, else the first. */
export interface PageCall {
  readonly cursor?: string | null | undefined
}

type NamesIn<Path extends string> = Path extends `${string}{${infer Name}}${infer Rest}` ? Name | NamesIn<Rest> : never

/** What the braces of a path ask for. A call may hold more than that. */
type CallOf<Path extends string> = Call & {
  readonly [Name in NamesIn<Path>]: string | number
} & (Path extends `/api/${string}` ? unknown : Pick<OrganizationCall, 'organizationId'>)

interface Content extends Pick<ServiceCall, 'query' | 'body'> {
  readonly headers?: RequestHeaders
  /** Decides nothing, although it is no GET: the signal ends it too. */
  readonly canEnd?: boolean
}

type Ask<Answer> = <Path extends string>(
  route: `${ServiceMethod} ${Path}`,
  call: CallOf<Path>,
  content?: Content,
) => Promise<Answer>

export interface ApiRequest {
  /** Gives the checked answer of a success, and throws a `TavApiError` for anything else. */
  <T, Path extends string>(
    route: `${ServiceMethod} ${Path}`,
    call: CallOf<Path>,
    read: Reader<T>,
    content?: Content,
  ): Promise<T>
  /** For a call that gives nothing: only the status counts, not what the body says. */
  readonly done: Ask<void>
  readonly blob: Ask<Blob>
  readonly text: Ask<string>
  /** The bytes as they come, with the head of the answer, also for a failure. */
  readonly stream: Ask<ApiResult<ReadableStream<Uint8Array<ArrayBuffer>> | null>>
}

export function createApiRequest(send: SendRequest): ApiRequest {
  const ask = <T>(
    route: string,
    call: Call,
    { canEnd = false, ...content }: Content = {},
    answer: ServiceCall['answer'] = 'json',
  ) => {
    const [method, path] = route.split(' ') as [ServiceMethod, string]
    const signal = method === 'GET' || canEnd ? call.signal : undefined
    return callService<T>(send, { method, path, params: call, ...content, answer, ...(signal && { signal }) })
  }

  async function request<T>(route: string, call: Call, read: Reader<T>, content?: Content): Promise<T> {
    const data = unwrapApiResult(await ask(route, call, content))
    let answer = read(data)
    // Changed, but without a word: the same address says how things are now.
    if (answer === undefined && data === undefined && /^(?:PUT|PATCH) /.test(route)) {
      answer = read(unwrapApiResult(await ask(route.replace(/^\w+/, 'GET'), call, undefined)))
    }
    if (answer === undefined) throw unreadableAnswer()
    return answer
  }

  return Object.assign(request, {
    done: async (route: string, call: Call, content?: Content) => assertApiOk(await ask(route, call, content, 'text')),
    blob: async (route: string, call: Call, content?: Content) =>
      unwrapApiResult(await ask<Blob>(route, call, content, 'blob')),
    text: async (route: string, call: Call, content?: Content) =>
      unwrapApiResult(await ask<string>(route, call, content, 'text')),
    stream: (route: string, call: Call, content?: Content) =>
      ask<ReadableStream<Uint8Array<ArrayBuffer>> | null>(route, call, content, 'stream'),
  }) as ApiRequest
}

export const idempotent = (key: string) => ({ 'Idempotency-Key': key })
