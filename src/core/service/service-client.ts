import type { ApiResult } from '#shared/api-error.ts'
import { callService, type ServiceCall } from '#shared/service-call.ts'
import type { Fetch } from './platform-fetch.ts'

/** The core's own calls of the service. Each sets its own `Authorization`. */
export type ServiceClient = <T>(call: ServiceCall) => Promise<ApiResult<T>>

export function createServiceClient(origin: string, fetch: Fetch): ServiceClient {
  return (call) =>
    callService(
      ({ path, ...request }) => fetch(new URL(path, origin), { ...request, redirect: 'error', cache: 'no-store' }),
      call,
    )
}
