export type Fetch = (address: string | URL, init?: RequestInit) => Promise<Response>

/** The platform's HTTP client without any header of ours. Loaded with the first request, since it is large. */
export function createHttpFetch(): Fetch {
  async function load(): Promise<Fetch> {
    const { Agent, fetch } = await import('undici')
    // An event stream may be silent for as long as nothing happens.
    const dispatcher = new Agent({ bodyTimeout: 0 })
    return (address, init) => fetch(address, { ...init, dispatcher } as object) as unknown as Promise<Response>
  }
  let loading: Promise<Fetch> | null = null
  return async (address, init) => {
    const fetch = await (loading ??= load())
    return fetch(address, init)
  }
}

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
