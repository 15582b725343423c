import { type ApiResult, unwrapApiResult } from '#shared/api-error.ts'
import { callService, type SendRequest, type ServiceCall, type ServiceMethod } from '#shared/service-call.ts'

type CallOptions = Pick<ServiceCall, 'query' | 'headers' | 'body' | 'answer'> & {
  readonly signal?: AbortSignal | undefined
}

export interface ApiRequest {
  /** Gives the answer of a success and throws a `TavApiError` for anything else. */
  <T = void>(route: `${ServiceMethod} /${string}`, params: ServiceCall['params'], options?: CallOptions): Promise<T>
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
  return Object.assign(request, { result }) as ApiRequest
}

export const inOrganization = (organizationId: string) => ({ organization_id: organizationId })

export const ofAgent = (organizationId: string, agentId: string) => ({ organization_id: organizationId, id: agentId })

export const idempotent = (key: string) => ({ 'Idempotency-Key': key })
