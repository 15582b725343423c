import { unwrapApiResult } from '#shared/api-error.ts'
import { isObject } from '#shared/checks.ts'
import { isLoopbackHost, parseBrowserUrl } from '#shared/web-address.ts'
import { bearer, isSameSession, type ReadCredentials } from '../session/credentials.ts'
import type { ServiceClient } from './service-client.ts'

interface BrowserPagesCollaborators {
  readonly origin: string
  readonly client: ServiceClient
  readonly credentials: ReadCredentials
  /** Settles once the default browser was asked. */
  openAddress(address: string): Promise<void>
}

export interface BrowserPages {
  openOrganizationApps(): Promise<void>
}

const answerTimeoutMs = 30_000

function slugOf(me: unknown, organizationId: string): string | null {
  const organizations: unknown[] = isObject(me) && Array.isArray(me.organizations) ? me.organizations : []
  const own = organizations.find((entry) => isObject(entry) && entry.id === organizationId)
  return isObject(own) && typeof own.slug === 'string' ? own.slug : null
}

export function createBrowserPages(collaborators: BrowserPagesCollaborators): BrowserPages {
  const { origin, client, credentials, openAddress } = collaborators
  return {
    async openOrganizationApps() {
      const session = credentials()
      if (!session?.organizationId) throw new Error('Sign in to an organization first.')
      const signal = AbortSignal.timeout(answerTimeoutMs)
      const me = unwrapApiResult(await client({ method: 'GET', path: '/api/v1/me', headers: bearer(session), signal }))
      if (!isSameSession(credentials(), session)) {
        throw new Error('Sign-in changed. Open app settings again.')
      }
      const slug = slugOf(me, session.organizationId)
      if (!slug) throw new Error('The approved organization is no longer available.')
      await openAddress(`${origin}/${encodeURIComponent(slug)}/settings/integrations`)
    },
  }
}

/** The address of a page of the service. What only looks like a path may resolve to another site. */
export function checkWebPath(path: unknown, origin: string): string {
  const url = typeof path === 'string' && path.startsWith('/') ? URL.parse(path, origin) : null
  if (url?.origin !== origin) throw new Error('Invalid Quillmar path')
  return url.href
}

export function checkIntegrationAuthorizationUrl(
  authorization: unknown,
  generation: number,
  isSignedIn: boolean,
): string {
  if (
    !isSignedIn ||
    !isObject(authorization) ||
    typeof authorization.url !== 'string' ||
    authorization.generation !== generation
  ) {
    throw new Error('Sign-in changed. Open the store again to connect.')
  }
  const url = parseBrowserUrl(authorization.url)
  if (url.protocol !== 'https:' && !isLoopbackHost(url.hostname)) throw new Error('App authorization requires HTTPS')
  return url.href
}
