import { randomBytes } from 'node:crypto'
import { auth, type OAuthClientProvider, type OAuthDiscoveryState } from '@modelcontextprotocol/sdk/client/auth.js'
import type { OAuthClientInformationMixed, OAuthTokens } from '@modelcontextprotocol/sdk/shared/auth.js'
import { abortable } from '#shared/abortable.ts'
import { isAnsweredByRightServer } from './sign-in-answer.ts'
import { awaitSignIn } from './sign-in-callback.ts'
import type { SignInNeeded } from './sign-in-needed.ts'
import { secureFetch, type ServerSignIn } from './sign-in-store.ts'

/** Signs the person in at a server. `show` gets the address that their browser must open. */
export async function signIn(
  serverUrl: string,
  { resourceMetadataUrl, scope }: SignInNeeded,
  show: (address: string) => void,
  signal: AbortSignal,
): Promise<ServerSignIn> {
  const state = randomBytes(32).toString('base64url')
  let discovery: OAuthDiscoveryState | undefined
  const callback = await awaitSignIn(
    state,
    (issuer) => discovery !== undefined && isAnsweredByRightServer(issuer, serverUrl, discovery),
  )
  let client: OAuthClientInformationMixed | undefined
  let tokens: OAuthTokens | undefined
  let verifier = ''
  const provider: OAuthClientProvider = {
    redirectUrl: callback.url,
    clientMetadata: {
      // The person reads it where they sign in. Some tokens open more than the server that they are given to.
      client_name: `Quillmar for ${new URL(serverUrl).host}`,
      redirect_uris: [callback.url],
      grant_types: ['authorization_code', 'refresh_token'],
      response_types: ['code'],
      token_endpoint_auth_method: 'none',
    },
    state: () => state,
    clientInformation: () => client,
    saveClientInformation: (information) => void (client = information),
    discoveryState: () => discovery,
    saveDiscoveryState: (found) => void (discovery = found),
    tokens: () => tokens,
    saveTokens: (given) => void (tokens = given),
    codeVerifier: () => verifier,
    saveCodeVerifier: (made) => void (verifier = made),
    redirectToAuthorization: (url) => show(url.href),
  }
  const options = {
    serverUrl,
    ...(resourceMetadataUrl && { resourceMetadataUrl }),
    ...(scope !== undefined && { scope }),
    fetchFn: (url: string | URL, init?: RequestInit) => secureFetch(url, { ...init, signal }),
  }
  try {
    await abortable(signal, () => auth(provider, options))
    const authorizationCode = await abortable(signal, () => callback.code)
    await abortable(signal, () => auth(provider, { ...options, authorizationCode }))
    return { discovery: discovery!, client: client!, tokens: tokens! }
  } finally {
    await callback.close()
  }
}
