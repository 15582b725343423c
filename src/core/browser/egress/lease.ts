import { isObject } from '#shared/checks.ts'
import type { ServiceClient } from '../../service/service-client.ts'
import type { ReadCredentials } from '../../service/credentials.ts'
import type { BrowserEgressRoutesOptions } from './routes.ts'

const prepareMs = 35_000
const renewMs = 10_000

export function createEgressLease(
  client: ServiceClient,
  credentials: ReadCredentials,
): BrowserEgressRoutesOptions['lease'] {
  return async ({ organizationId, agentId }, prepare, signal) => {
    const session = credentials()
    if (session?.organizationId !== organizationId) throw new Error('Sign-in changed')
    const { data } = await client<unknown>({
      method: 'POST',
      path: '/agents/{agentId}/orlet/computer/egress',
      session,
      params: { agentId },
      body: { prepare },
      signal: AbortSignal.any([signal, AbortSignal.timeout(prepare ? prepareMs : renewMs)]),
    })
    const { url, expires_at: end } = isObject(data) ? data : {}
    if (typeof url !== 'string' || typeof end !== 'string' || !(Date.parse(end) > Date.now())) {
      throw new Error('Browser routing is unavailable. Refresh and try again.')
    }
    return url
  }
}
