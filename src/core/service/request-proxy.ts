import type { BridgedRequest, BridgedResponse } from '#bridge/records.ts'
import { isObject } from '#shared/checks.ts'
import { pathSegmentIdPattern } from '#shared/id-patterns.ts'
import { videoAccept } from '#shared/inline-media.ts'
import { bearer, type ReadCredentials } from './credentials.ts'
import { bridgedMethods, organizationPath, resolveAllowedApiUrl } from './allowed-paths.ts'
import type { Fetch } from './platform-fetch.ts'
import { checkRelayFileRequest, readRelayFile } from './relay-file.ts'
import { shapeApiResponse, signedOutResponse } from './response-shaping.ts'
import { limitSilence } from './silence-limit.ts'

interface RequestProxyCollaborators {
  readonly origin: string
  readonly credentials: ReadCredentials
  signOut(): Promise<void>
  /** For the service itself. */
  readonly platformFetch: Fetch
  /** For files that lie elsewhere; adds nothing of ours. */
  readonly httpFetch: Fetch
  readonly isPackaged: boolean
  /** May refuse a change of this computer's own delivery policy before it is sent. */
  stageDeliveryPolicy?(address: URL, request: BridgedRequest): Promise<void>
  observeDeliveryPolicy?(answer: unknown): Promise<void> | void
}

/** Sends one request of the page to the service and shapes the answer. */
export type RunBridgedRequest = (signal: AbortSignal, request: unknown) => Promise<BridgedResponse>

const maxBodyLength = 32 * 1024 * 1024
const maxRawBytes = 8 * 1024 * 1024

function isBridgedRequest(value: unknown): value is BridgedRequest {
  if (!isObject(value)) return false
  const { path, method, body, bytes } = value
  return (
    typeof path === 'string' &&
    bridgedMethods.some((known) => known === method) &&
    (body === undefined || (typeof body === 'string' && body.length <= maxBodyLength)) &&
    (bytes === undefined ||
      (bytes instanceof Uint8Array && bytes.byteLength <= maxRawBytes && method === 'PUT' && body === undefined))
  )
}

function headerOf(request: BridgedRequest, name: string): unknown {
  const wanted = name.toLowerCase()
  return Object.entries(request.headers ?? {}).find(([key]) => key.toLowerCase() === wanted)?.[1]
}

export function forwardedRequestHeaders(request: BridgedRequest): Record<string, string> {
  const forwarded: Record<string, string> = {}
  const identity = headerOf(request, 'Idempotency-Key')
  if (identity) {
    if (typeof identity !== 'string' || identity.length > 256 || /[\r\n]/.test(identity)) {
      throw new Error('Invalid request identity')
    }
    forwarded['Idempotency-Key'] = identity
  }
  const delivery = headerOf(request, 'X-Quillmar-Input-Delivery')
  if (delivery !== undefined) {
    if (delivery !== 'durable') throw new Error('Invalid input delivery preference')
    forwarded['X-Quillmar-Input-Delivery'] = delivery
  }
  const requester = headerOf(request, 'X-Quillmar-Requester-Id')
  if (requester !== undefined) {
    if (typeof requester !== 'string' || !pathSegmentIdPattern.test(requester))
      throw new Error('Invalid input requester')
    forwarded['X-Quillmar-Requester-Id'] = requester
  }
  return forwarded
}

const agentPath = '^/api/v1/organizations/[^/]+/agents/[^/]+'
const libraryDownload = new RegExp(`${agentPath}/orlet/library/[^/]+/download$`)
/** Large files, and what an agent's machine does while the caller waits, take longer than other answers. */
const slowRequests: readonly (readonly [method: string, path: RegExp, seconds: number])[] = [
  ['POST', new RegExp(`${agentPath}/(?:orlet|brannek)/threads$`), 250],
  ['PUT', new RegExp(`${agentPath}/orlet/attachments/[^/]+/parts/[0-9]+$`), 180],
  ['PATCH', new RegExp(`${agentPath}/(?:orlet|brannek)/runtime$`), 130],
  ['GET', libraryDownload, 180],
]

export function apiRequestTimeoutMs(method: string, path: string): number {
  const slow = slowRequests.find(([slowMethod, pattern]) => slowMethod === method && pattern.test(path))
  return (slow?.[2] ?? 30) * 1000
}

function isDevicePath(path: string, organizationId: string | null): boolean {
  if (!organizationId) return false
  const devices = `${organizationPath(organizationId)}/devices`
  return path === devices || path.startsWith(`${devices}/`)
}

export function createRequestProxy(collaborators: RequestProxyCollaborators): RunBridgedRequest {
  const { origin, credentials, signOut, platformFetch, httpFetch, isPackaged } = collaborators
  const { stageDeliveryPolicy, observeDeliveryPolicy } = collaborators

  return async (registrySignal, request) => {
    if (!isBridgedRequest(request)) throw new Error('Invalid agent request')
    const session = credentials()
    if (!session) return signedOutResponse()

    const { path, method, body, bytes } = request
    checkRelayFileRequest(request)
    const url = resolveAllowedApiUrl(origin, path, session.organizationId, method)
    const headers = {
      ...bearer(session),
      Accept: 'application/json',
      ...(body !== undefined && { 'Content-Type': 'application/json' }),
      ...(bytes && { 'Content-Type': 'application/octet-stream' }),
      ...forwardedRequestHeaders(request),
    }
    const accept = method === 'GET' ? headerOf(request, 'Accept') : undefined
    const isFileRequest = request.responseType === 'relay-file'
    const isVideoRequest = accept === videoAccept
    const limitMs = isFileRequest ? 60_000 : isVideoRequest ? 180_000 : apiRequestTimeoutMs(method, url.pathname)
    const isDownload = isFileRequest || isVideoRequest || libraryDownload.test(url.pathname)
    const silence = isDownload ? limitSilence(limitMs) : null
    const signal = AbortSignal.any([registrySignal, silence?.signal ?? AbortSignal.timeout(limitMs)])
    const hearing =
      (fetch: Fetch): Fetch =>
      async (...call) => {
        const answer = await fetch(...call)
        return silence?.heard(answer) ?? answer
      }

    const ask = async () => {
      signal.throwIfAborted()
      await stageDeliveryPolicy?.(url, request)
      signal.throwIfAborted()
      const answer = await hearing(platformFetch)(url, {
        method,
        headers,
        body: bytes ? new Uint8Array(bytes) : body,
        redirect: 'error',
        signal,
      })
      const response =
        isFileRequest && answer.ok
          ? await readRelayFile(hearing(httpFetch), answer, signal)
          : await shapeApiResponse(answer, method, accept)
      return { answer, response }
    }
    const { answer, response } = await ask().finally(() => silence?.end())
    if (!isPackaged && !answer.ok) console.log('[Quillmar API]', method, url.pathname, answer.status)

    if (session.signal.aborted) return signedOutResponse()
    if (
      observeDeliveryPolicy &&
      answer.ok &&
      isDevicePath(url.pathname, session.organizationId) &&
      // A change may be answered with nothing.
      response.body.byteLength > 0 &&
      response.headers['Content-Type']?.includes('application/json')
    ) {
      await observeDeliveryPolicy(JSON.parse(new TextDecoder().decode(response.body)))
    }
    // The page must see the 401 even when the sign-out is refused for now; the next answer asks again.
    if (answer.status === 401) await signOut().catch(() => undefined)
    return response
  }
}
