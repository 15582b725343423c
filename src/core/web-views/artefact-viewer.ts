import type { WebCookie } from '#platform/web-view-contract.ts'
import { isFiniteNumber, isObject } from '#shared/checks.ts'
import { parseWebAddress } from '#shared/web-address.ts'
import type { ArtefactLink } from '#shared/web/artefact-link.ts'
import type { ServiceClient } from '../service/service-client.ts'
import type { ReadCredentials } from '../service/credentials.ts'

interface ArtefactViewerRequest {
  readonly client: ServiceClient
  readonly credentials: ReadCredentials
  readonly target: ArtefactLink
  /** As it was opened. */
  readonly address: string
  /** False once the person went elsewhere. */
  stillCurrent(): boolean
  store(cookie: WebCookie): Promise<void>
  now(): number
}

const answerTimeoutMs = 15_000
const tokenName = 'tav_view_token'

/** Gives the address of a viewer that needs no sign-in, or null. The token goes into a cookie, never into the address. */
export async function openArtefactViewer(request: ArtefactViewerRequest): Promise<string | null> {
  const { client, credentials, target, address, stillCurrent, store, now } = request
  const session = credentials()
  if (!session?.organizationId) return null
  const { data } = await client<unknown>({
    method: 'POST',
    path: '/artefacts/{reference}/view_tokens',
    session,
    params: { reference: target.reference },
    body: { organization_slug: target.organization, version: target.version, file: target.file },
    signal: AbortSignal.timeout(answerTimeoutMs),
  })
  if (!isObject(data) || !stillCurrent()) return null
  const viewer = typeof data.viewer_url === 'string' ? parseWebAddress(data.viewer_url) : null
  const token = viewer?.searchParams.get(tokenName)
  if (viewer?.protocol !== 'https:' || !token || !isFiniteNumber(data.expires_in)) return null
  await store({
    url: viewer.origin,
    name: '__Host-tav_artefact_viewer',
    value: encodeURIComponent(token),
    path: '/',
    secure: true,
    httpOnly: true,
    sameSite: 'lax',
    expirationDate: Math.floor(now() / 1000 + data.expires_in),
  })
  viewer.searchParams.delete(tokenName)
  viewer.hash = new URL(address).hash
  return viewer.href
}
