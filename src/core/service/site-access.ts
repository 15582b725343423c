import type { WebCookie } from '#platform/web-view-contract.ts'
import { isFiniteNumber, isObject } from '#shared/checks.ts'
import type { ReadCredentials } from './credentials.ts'
import type { ServiceClient } from './service-client.ts'

export interface SiteAccessStart {
  readonly host: string
  /** Where the person wanted to go. */
  readonly url: string
}

const startPath = '/api/v1/qil_site_access/start'
const answerTimeoutMs = 15_000
const dnsName = /^(?:[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?\.)+[a-z][a-z0-9-]{0,62}$/
// eslint-disable-next-line no-control-regex
const safePath = /^\/(?![/\\])[^\u0000-\u001f\u007f]*$/

/** The address at which the service signs somebody in to a site that an agent has published. */
export function parseSiteAccessStart(address: string, apiOrigin: string): SiteAccessStart | null {
  const url = URL.parse(address)
  if (url?.origin !== apiOrigin || url.pathname !== startPath) return null
  const host = url.searchParams.get('host')?.toLowerCase() ?? ''
  if (!dnsName.test(host)) return null
  const path = url.searchParams.get('return_to') ?? ''
  return { host, url: `https://${host}${safePath.test(path) ? path : '/'}` }
}

interface SiteAccessRequest {
  readonly client: ServiceClient
  readonly credentials: ReadCredentials
  readonly host: string
  store(cookie: WebCookie): Promise<void>
  now(): number
}

/** False when the person has no access, or is somebody else by now. */
export async function openSiteAccessSession(request: SiteAccessRequest): Promise<boolean> {
  const { client, credentials, host, store, now } = request
  const session = credentials()
  if (!session) return false
  const { data } = await client<unknown>({
    method: 'POST',
    path: '/api/v1/qil_site_access/sessions',
    session,
    body: { host },
    signal: AbortSignal.timeout(answerTimeoutMs),
  })
  if (!isObject(data)) return false
  const { cookie_name: name, session_token: value, max_age: maxAge } = data
  if (typeof name !== 'string' || typeof value !== 'string' || !isFiniteNumber(maxAge)) return false
  await store({
    url: `https://${host}/`,
    name,
    value,
    path: '/',
    secure: true,
    httpOnly: true,
    sameSite: 'lax',
    expirationDate: Math.floor(now() / 1000) + maxAge,
  })
  return true
}
