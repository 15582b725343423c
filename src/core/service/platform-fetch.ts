import { mediaType } from '#shared/inline-media.ts'

export type Fetch = (address: string | URL, init?: RequestInit) => Promise<Response>

/**
 * The sign-in page of a guest network, or what a proxy on the way says, proves nothing: no change was made, and no record
 * is gone. The service itself sends pages as files only, and refuses in JSON. A 401 still ends the sign-in: should a proxy
 * speak for the service there, nobody else would say that it is over.
 */
async function unlessAnsweredByOthers(method: string, answer: Response): Promise<Response> {
  const { ok, status, headers, body } = answer
  const isDecisive = method === 'GET' ? [403, 404].includes(status) : ok || status === 404
  if (!isDecisive || !body || mediaType(headers.get('content-type')) !== 'text/html') return answer
  const text = await answer.text()
  if (text.trimStart().startsWith('<'))
    throw Object.assign(new Error('Something else answered in the service’s place'), { kind: 'network' })
  return new Response(text, { status, headers })
}

/** Tells the service's API, and nobody else, which client is calling. */
export function withPlatformHeader(origin: string, fetch: Fetch): Fetch {
  return async (address, init) => {
    const url = new URL(address)
    if (url.origin !== origin || !url.pathname.startsWith('/api/v1/')) return fetch(url, init)
    const headers = new Headers(init?.headers)
    headers.set('X-Quillmar-Platform', 'desktop')
    return unlessAnsweredByOthers(init?.method ?? 'GET', await fetch(url, { ...init, headers }))
  }
}
