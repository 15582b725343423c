import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import type { OAuthDiscoveryState } from '@modelcontextprotocol/sdk/client/auth.js'
import type { OAuthClientInformationMixed, OAuthTokens } from '@modelcontextprotocol/sdk/shared/auth.js'
import { isLoopbackHost } from '#shared/web-address.ts'
import type { Catalog } from '../storage/catalog.ts'
import { limited } from './limited-answer.ts'

/** What a server gave us when the person signed in there. */
export interface ServerSignIn {
  readonly discovery: OAuthDiscoveryState
  readonly client: OAuthClientInformationMixed
  readonly tokens: OAuthTokens
}

const cipher = 'aes-256-gcm'
const nonceBytes = 12
const tagBytes = 16

/** Bound to its server, so that nobody gets the sign-in of another one by exchanging rows. */
function seal(key: Buffer, server: string, signIn: ServerSignIn): Buffer {
  const nonce = randomBytes(nonceBytes)
  const sealing = createCipheriv(cipher, key, nonce).setAAD(Buffer.from(server))
  const content = Buffer.concat([sealing.update(JSON.stringify(signIn)), sealing.final()])
  return Buffer.concat([nonce, sealing.getAuthTag(), content])
}

/** Null when another key has sealed it. */
function unseal(key: Buffer, server: string, sealed: Uint8Array): ServerSignIn | null {
  const nonce = sealed.subarray(0, nonceBytes)
  const tag = sealed.subarray(nonceBytes, nonceBytes + tagBytes)
  const opening = createDecipheriv(cipher, key, nonce, { authTagLength: tagBytes })
    .setAAD(Buffer.from(server))
    .setAuthTag(tag)
  try {
    const content = Buffer.concat([opening.update(sealed.subarray(nonceBytes + tagBytes)), opening.final()])
    return JSON.parse(content.toString()) as ServerSignIn
  } catch {
    return null
  }
}

/** Tokens travel there, so nobody on the way may read them. */
export function isProtected(address: string | URL): boolean {
  const { protocol, hostname } = new URL(address)
  return protocol === 'https:' || isLoopbackHost(hostname)
}

/** Looks where a redirect leads before it goes there: whoever reads one on the way could lead the sign-in to themselves. */
export async function secureFetch(input: string | URL, init?: RequestInit, mostRedirects = 10): Promise<Response> {
  if (!isProtected(input)) throw new Error('This sign-in is not protected')
  const response = await fetch(input, { ...init, redirect: 'manual' })
  const location = response.status >= 300 && response.status < 400 ? response.headers.get('location') : null
  if (location === null) return limited(response)
  await response.body?.cancel()
  const next = new URL(location, input)
  // What is sent is for this server alone, which may want it at an address with a slash at its end.
  const mayFollow = !init?.body || (response.status >= 307 && next.origin === new URL(input).origin)
  if (!mayFollow || mostRedirects === 0) throw new Error('This sign-in leads elsewhere')
  return secureFetch(next, init, mostRedirects - 1)
}

export type SignInStore = ReturnType<typeof createSignInStore>

/**
 * The person's sign-ins at MCP servers, by the server's address. They rest encrypted under a key that the application
 * hands over after each start; without it they last as long as this process.
 */
export function createSignInStore({ sql, change }: Catalog) {
  const signIns = new Map<string, ServerSignIn>()
  const renewals = new Map<string, Promise<ServerSignIn | null>>()
  let key: Buffer | null = null

  function write(server: string, signIn: ServerSignIn): void {
    if (!key) return
    const sealed = seal(key, server, signIn)
    change(
      () =>
        sql.run`
          INSERT INTO serverSignIns VALUES (${server}, ${sealed})
          ON CONFLICT (server) DO UPDATE SET sealed = excluded.sealed`,
    )
  }

  function save(server: string, signIn: ServerSignIn): void {
    signIns.set(server, signIn)
    write(server, signIn)
  }

  function forget(server: string): void {
    signIns.delete(server)
    change(() => sql.run`DELETE FROM serverSignIns WHERE server = ${server}`)
  }

  async function askForTokens(server: string, signIn: ServerSignIn): Promise<ServerSignIn | null> {
    const { discovery, client, tokens } = signIn
    if (!tokens.refresh_token) return null
    const [{ refreshAuthorization }, { InvalidClientError, InvalidGrantError, UnauthorizedClientError }] =
      await Promise.all([
        import('@modelcontextprotocol/sdk/client/auth.js'),
        import('@modelcontextprotocol/sdk/server/auth/errors.js'),
      ])
    try {
      const renewed = await refreshAuthorization(discovery.authorizationServerUrl, {
        ...(discovery.authorizationServerMetadata && { metadata: discovery.authorizationServerMetadata }),
        ...(discovery.resourceMetadata && { resource: discovery.resourceMetadata.resource }),
        clientInformation: client,
        refreshToken: tokens.refresh_token,
        fetchFn: secureFetch,
      })
      return { ...signIn, tokens: renewed }
    } catch (error) {
      const isOver = [InvalidClientError, InvalidGrantError, UnauthorizedClientError].some(
        (kind) => error instanceof kind,
      )
      if (isOver) return null
      throw error
    }
  }

  return {
    find: (server: string): ServerSignIn | null => signIns.get(server) ?? null,
    save,

    unlock(newKey: Buffer): void {
      key = newKey
      for (const { server, sealed } of sql.all`SELECT server, sealed FROM serverSignIns`) {
        const address = server as string
        const signIn = signIns.has(address) ? null : unseal(newKey, address, sealed as Uint8Array)
        if (signIn) signIns.set(address, signIn)
      }
      for (const [server, signIn] of signIns) write(server, signIn)
    },

    /** Ends the sign-ins at all other servers. */
    keepOnly(servers: ReadonlySet<string>): void {
      const known = sql.all`SELECT server FROM serverSignIns`.map(({ server }) => server as string)
      for (const server of new Set([...known, ...signIns.keys()])) if (!servers.has(server)) forget(server)
    },

    /**
     * A fresh sign-in in place of one that was refused, or null when the person must sign in again. Servers take the old
     * one back with the first renewal, so all who ask meanwhile share it.
     */
    async renew(server: string, refused: ServerSignIn): Promise<ServerSignIn | null> {
      const current = signIns.get(server)
      if (current !== refused) return current ?? null
      const running =
        renewals.get(server) ??
        askForTokens(server, refused)
          .then((renewed) => {
            // Ended or replaced by the person meanwhile.
            if (signIns.get(server) !== refused) return signIns.get(server) ?? null
            if (renewed) save(server, renewed)
            else forget(server)
            return renewed
          })
          .finally(() => renewals.delete(server))
      renewals.set(server, running)
      return running
    },
  }
}
