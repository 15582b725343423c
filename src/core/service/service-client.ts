import type { ApiResult } from '#shared/api-error.ts'
import { callService, type SendRequest, type ServiceCall } from '#shared/service-call.ts'
import { bearer, type SignIn } from './credentials.ts'
import type { Fetch } from './platform-fetch.ts'

/** For a sign-in and in its organization. An answer that comes after its end is that for somebody who is signed out. */
type OwnCall = ServiceCall & { readonly session?: SignIn }

/** The core's own calls of the service. */
export type ServiceClient = <T>(call: OwnCall) => Promise<ApiResult<T>>

export function createServiceClient(origin: string, fetch: Fetch): ServiceClient {
  const send: SendRequest = ({ path, ...request }) =>
    fetch(new URL(path, origin), { ...request, redirect: 'error', cache: 'no-store' })
  return async <T>({ session, ...call }: OwnCall) => {
    if (!session) return callService<T>(send, call)
    const params = { organizationId: session.organizationId, ...call.params }
    const answer = await callService<T>(send, { ...call, params, headers: bearer(session) })
    return session.signal.aborted ? { error: null, response: new Response(null, { status: 401 }) } : answer
  }
}
