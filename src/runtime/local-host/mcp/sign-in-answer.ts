import type { OAuthDiscoveryState } from '@modelcontextprotocol/sdk/client/auth.js'
import { getDomain } from 'tldts'

/** Providers spread a sign-in over several hosts of theirs, such as `www` and `api`. Hosts for rent are none of one. */
function siteOf(address: string): string | undefined {
  const host = URL.parse(address)?.hostname
  return host && (getDomain(host, { allowPrivateDomains: true }) ?? host)
}

/**
 * Whether the person has signed in at the server that they wanted. Else a server that leads to the sign-in of another
 * one would get what they have there.
 *
 * `issuer` is who says to have answered. Many say nothing, and then it only counts where the person was led. A server
 * that itself sends them on to another one is not noticed there.
 */
export function isAnsweredByRightServer(
  issuer: string | null,
  serverUrl: string,
  { authorizationServerUrl, authorizationServerMetadata: metadata }: OAuthDiscoveryState,
): boolean {
  // What the metadata say of the issuer does not count, only where they were found.
  if (issuer !== null) return URL.parse(issuer)?.origin === URL.parse(authorizationServerUrl)?.origin
  if (!metadata) return true
  const places = [serverUrl, authorizationServerUrl, metadata.token_endpoint].map(siteOf)
  return places.includes(siteOf(metadata.authorization_endpoint))
}
