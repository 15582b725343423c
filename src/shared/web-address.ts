/** An http or https address without a user name or password, else null. */
export function parseWebAddress(text: string): URL | null {
  const url = URL.parse(text)
  if (!url || (url.protocol !== 'https:' && url.protocol !== 'http:') || url.username || url.password) return null
  return url
}

/** The address in its normal form when it may be opened, else null. */
export function normalizeWebUrl(text: string): string | null {
  return parseWebAddress(text)?.href ?? null
}

const bareHost = /^(?:localhost|[a-z0-9-]+(?:\.[a-z0-9-]+)+|\[[0-9a-f:.]+\])(?::\d+)?(?=$|[/?#])/i

/** What a person typed into an address bar, as an address. */
export function addressToUrl(typed: string): string | null {
  const text = typed.trim()
  return normalizeWebUrl(text) ?? (bareHost.test(text) ? normalizeWebUrl(`https://${text}`) : null)
}

const blankPages = new Set(['', 'about:blank', 'chrome://newtab/', 'chrome://new-tab-page/'])

export function isBlankPageUrl(address: string): boolean {
  return blankPages.has(address)
}

export function isLoopbackHost(hostname: string): boolean {
  return hostname === 'localhost' || hostname === '127.0.0.1' || hostname === '[::1]'
}

/** For addresses that the default browser is asked to open. */
export function parseBrowserUrl(text: string): URL {
  new URL(text)
  const url = parseWebAddress(text)
  if (!url) throw new Error('Unsupported browser URL')
  return url
}
