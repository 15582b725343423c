import { isObject, type JsonObject } from '#shared/checks.ts'
import type { ServiceCall } from '#shared/service-call.ts'
import type { ServiceClient } from '../../service/service-client.ts'
import type { SignIn } from '../../service/credentials.ts'

type DeviceCall = Pick<ServiceCall, 'method' | 'path' | 'params' | 'query' | 'body' | 'signal'>

export interface DeviceAnswer {
  /** Null for a failed answer, and for one that is no record. */
  readonly data: JsonObject | null
  readonly status: number
}

/** The service's devices of one organization, asked as one signed-in person. */
export interface DeviceApi {
  readonly organizationId: string
  request(call: DeviceCall): Promise<DeviceAnswer>
}

/** A line that has died would keep everything waiting that connects this computer again. */
const answerTimeoutMs = 30_000

export function createDeviceApi(
  client: ServiceClient,
  session: SignIn & { readonly organizationId: string },
): DeviceApi {
  return {
    organizationId: session.organizationId,
    async request(call) {
      const { data, response } = await client<unknown>({
        ...call,
        path: `/devices${call.path}`,
        session,
        signal: AbortSignal.any([AbortSignal.timeout(answerTimeoutMs), ...(call.signal ? [call.signal] : [])]),
      })
      return { data: isObject(data) ? data : null, status: response.status }
    },
  }
}

/**
 * The service only keeps the registry and never runs anything itself. Whoever says otherwise is not the one that this
 * build was made for.
 */
export const isRegistryAnswer = (data: JsonObject | null): data is JsonObject => data?.execution_available === false
