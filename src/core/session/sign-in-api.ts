import { unwrapApiResult } from '#shared/api-error.ts'
import type { ChannelIdentity } from '#shared/channel-identity.ts'
import { isObject } from '#shared/checks.ts'
import { parseBrowserUrl } from '#shared/web-address.ts'
import type { ServiceClient } from '../service/service-client.ts'
import type { SessionCredentials } from '../service/credentials.ts'

export type SignInIntent = 'signin' | 'signup'

export interface StartedSignIn {
  readonly loginId: string
  readonly pollingToken: string
  readonly verificationUrl: string
  /** How long the person has to approve; not a number when the service did not say. */
  readonly validMs: number
  readonly pollSeconds: number
}

export interface SignInApi {
  start(signal: AbortSignal, intent: SignInIntent): Promise<StartedSignIn>
  /** Null while the person has not approved yet. */
  exchange(started: StartedSignIn, signal: AbortSignal): Promise<SessionCredentials | null>
}

const unavailable = 'Sign-in unavailable'
const answerTimeoutMs = 30_000

export function createSignInApi(client: ServiceClient, identity: ChannelIdentity): SignInApi {
  const name = identity.channel === 'release' ? 'Quillmar Desktop' : identity.name

  async function post(path: string, body: object, signal: AbortSignal) {
    const limited = AbortSignal.any([signal, AbortSignal.timeout(answerTimeoutMs)])
    const result = await client<unknown>({ method: 'POST', path, body, signal: limited })
    const answer = unwrapApiResult(result)
    if (!isObject(answer)) throw new Error(unavailable)
    return { answer, date: (result.response as Response).headers.get('date') }
  }

  return {
    async start(signal, intent) {
      const { answer, date } = await post('/api/v1/auth/cli/start', { name, client_kind: 'desktop', intent }, signal)
      const { login_id, polling_token, verification_url, expires_at, poll_interval_seconds } = answer
      if (typeof login_id !== 'string' || typeof polling_token !== 'string') throw new Error(unavailable)
      return {
        loginId: login_id,
        pollingToken: polling_token,
        verificationUrl: String(verification_url),
        // The clock of this computer may be wrong by hours.
        validMs: Date.parse(String(expires_at)) - (Date.parse(date ?? '') || Date.now()),
        pollSeconds: Number(poll_interval_seconds) || 0,
      }
    },
    async exchange({ loginId, pollingToken }, signal) {
      const body = { login_id: loginId, polling_token: pollingToken }
      const { answer } = await post('/api/v1/auth/cli/exchange', body, signal)
      const { status, api_token, user, organization } = answer
      if (status !== 'complete') return null
      if (typeof api_token !== 'string' || !isObject(user) || typeof user.id !== 'string') throw new Error(unavailable)
      const organizationId = isObject(organization) && typeof organization.id === 'string' ? organization.id : null
      return { token: api_token, userId: user.id, organizationId }
    },
  }
}

/** The service names the page to approve on; only its own approval page is ever opened. */
export function checkSignInDestination(address: string, origin: string): string {
  const url = parseBrowserUrl(address)
  if (url.origin !== origin || url.pathname !== '/auth/cli') throw new Error('Unexpected sign-in destination')
  return url.href
}
