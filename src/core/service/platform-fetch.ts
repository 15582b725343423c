export type Fetch = (address: string | URL, init?: RequestInit) => Promise<Response>

/** Tells the service's API, and nobody else, which client is calling. */
export function withPlatformHeader(origin: string, fetch: Fetch): Fetch {
  return async (address, init) => {
    const url = new URL(address)
    if (url.origin !== origin || !url.pathname.startsWith('/api/v1/')) return fetch(url, init)
    const headers = new Headers(init?.headers)
    headers.set('X-Quillmar-Platform', 'desktop')
    return fetch(url, { ...init, headers })
  }
}
