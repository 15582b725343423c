/** Where the files of one agent's library come from. */
export interface LibraryImageSource {
  readonly organizationId: string
  readonly agentId: string
  /** Absolute links count only when they lead to one of these. */
  readonly origins: readonly string[]
  readonly fetch: (fileId: string, signal: AbortSignal) => Promise<Blob>
  readonly fetchVideo?: (fileId: string, signal: AbortSignal) => Promise<Blob>
}

const ownOrigin = 'https://library.invalid'

/** The id of the library file that a link downloads, or null for any other link. */
export function parseAgentLibraryLink(
  href: string,
  { organizationId, agentId, origins }: Pick<LibraryImageSource, 'organizationId' | 'agentId' | 'origins'>,
): string | null {
  if (!/^(?:\/|https?:\/\/)/i.test(href)) return null
  const url = URL.parse(href, ownOrigin)
  if (!url || url.username || url.password) return null
  if (url.origin !== ownOrigin && !origins.includes(url.origin)) return null
  const agentPath = `/api/v1/organizations/${encodeURIComponent(organizationId)}/agents/${encodeURIComponent(agentId)}`
  for (const library of [`${agentPath}/orlet/library/`, `${agentPath}/brannek/library/`]) {
    if (url.pathname.startsWith(library)) {
      return /^([\w-]+)\/download$/.exec(url.pathname.slice(library.length))?.[1] ?? null
    }
  }
  return null
}
