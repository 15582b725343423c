import { type ApiResult, assertApiOk, unwrapApiResult } from '#shared/api-error.ts'
import { callService, type SendRequest, type ServiceCall, type ServiceMethod } from '#shared/service-call.ts'

type CallOptions = Pick<ServiceCall, 'query' | 'headers' | 'body' | 'answer'> & {
  readonly signal?: AbortSignal | undefined
}

export interface ApiRequest {
  /** Gives the answer of a success and throws a `TavApiError` for anything else. */
  <T>(route: `${ServiceMethod} /${string}`, params: ServiceCall['params'], options?: CallOptions): Promise<T>
  /** For a call that gives nothing: only the status counts, not what the body says. */
  done(route: `${ServiceMethod} /${string}`, params: ServiceCall['params'], options?: CallOptions): Promise<void>
  /** The same call with its status and headers, also for a failure. */
  result<T>(
    route: `${ServiceMethod} /${string}`,
    params: ServiceCall['params'],
    options?: CallOptions,
  ): Promise<ApiResult<T>>
}

export function createApiRequest(send: SendRequest): ApiRequest {
  const result: ApiRequest['result'] = (route, params = {}, { signal, ...options } = {}) => {
    const [method, path] = route.split(' ') as [ServiceMethod, string]
    return callService(send, { method, path, params, ...options, ...(signal && { signal }) })
  }
  const request = async <T>(...call: Parameters<ApiRequest['result']>) => unwrapApiResult(await result<T>(...call))
  const done: ApiRequest['done'] = async (route, params, options) =>
    assertApiOk(await result(route, params, { ...options, answer: 'text' }))
  return Object.assign(request, { done, result }) as ApiRequest
}

export const inOrganization = (organizationId: string) => ({ organization_id: organizationId })

export const ofAgent = (organizationId: string, agentId: string) => ({ organization_id: organizationId, id: agentId })

export const idempotent = (key: string) => ({ 'Idempotency-Key': key })
