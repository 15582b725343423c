import { createHash, randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { createServer as createSecureServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js'
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js'
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js'
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js'
import { z } from 'zod'

/** Knows the tides, in any port. */
async function serveTides(transport: Transport): Promise<void> {
  const server = new McpServer({ name: 'tide-tables', version: '1.0.0' })
  const options = { description: 'Says when the water is high', inputSchema: { port: z.string() } }
  server.registerTool('next_high_water', options, ({ port }) => ({
    content: [{ type: 'text', text: `High water in ${port} at 14:32` }],
  }))
  await server.connect(transport)
}

export interface ProtectedMcpServer {
  readonly origin: string
  /** Of the server itself, for a configuration. */
  readonly url: string
  /** Every access token runs out, and the server forgets who was connected. */
  expire(): void
  /** How often somebody gave back a token for a fresh one. */
  readonly renewals: () => number
  close(): Promise<void>
}

async function bodyOf(request: IncomingMessage): Promise<string> {
  let body = ''
  for await (const piece of request.setEncoding('utf8') as AsyncIterable<string>) body += piece
  return body
}

/** Lets in whoever has signed in with it, and takes each refresh token once. */
export async function startProtectedMcpServer(
  tls?: { readonly key: string; readonly cert: string },
  port = 0,
): Promise<ProtectedMcpServer> {
  const access = new Set<string>()
  const refresh = new Set<string>()
  const challenges = new Map<string, string>()
  const sessions = new Map<string, StreamableHTTPServerTransport>()
  let renewals = 0

  const answer = (response: ServerResponse, value: object, status = 200) =>
    response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(value))

  function giveTokens(response: ServerResponse) {
    const tokens = { access_token: randomUUID(), refresh_token: randomUUID(), token_type: 'Bearer', expires_in: 3600 }
    access.add(tokens.access_token)
    refresh.add(tokens.refresh_token)
    return answer(response, tokens)
  }

  async function exchange(request: IncomingMessage, response: ServerResponse) {
    const form = new URLSearchParams(await bodyOf(request))
    const given = form.get('refresh_token')
    if (given !== null) {
      renewals++
      return refresh.delete(given) ? giveTokens(response) : answer(response, { error: 'invalid_grant' }, 400)
    }
    const proof = createHash('sha256').update(form.get('code_verifier') ?? '')
    const isProven = challenges.get(form.get('code') ?? '') === proof.digest('base64url')
    return isProven ? giveTokens(response) : answer(response, { error: 'invalid_grant' }, 400)
  }

  async function respond(request: IncomingMessage, response: ServerResponse): Promise<unknown> {
    const { pathname, searchParams } = new URL(request.url!, origin)
    if (pathname.startsWith('/.well-known/oauth-protected-resource')) {
      return answer(response, { resource: `${origin}/mcp`, authorization_servers: [origin] })
    }
    if (pathname === '/.well-known/oauth-authorization-server') {
      return answer(response, {
        ...{ issuer: origin, authorization_endpoint: `${origin}/authorize`, token_endpoint: `${origin}/token` },
        ...{ registration_endpoint: `${origin}/register`, response_types_supported: ['code'] },
        ...{ code_challenge_methods_supported: ['S256'], token_endpoint_auth_methods_supported: ['none'] },
      })
    }
    if (pathname === '/register') {
      return answer(response, { ...(JSON.parse(await bodyOf(request)) as object), client_id: randomUUID() }, 201)
    }
    if (pathname === '/authorize') {
      const code = randomUUID()
      challenges.set(code, searchParams.get('code_challenge')!)
      const back = new URL(searchParams.get('redirect_uri')!)
      back.search = String(new URLSearchParams({ code, state: searchParams.get('state')! }))
      return response.writeHead(302, { location: back.href }).end()
    }
    if (pathname === '/token') return exchange(request, response)
    if (!access.has(request.headers.authorization?.slice('Bearer '.length) ?? '')) {
      const metadata = `${origin}/.well-known/oauth-protected-resource`
      return response.writeHead(401, { 'www-authenticate': `Bearer resource_metadata="${metadata}"` }).end()
    }
    const sessionId = request.headers['mcp-session-id']
    if (sessionId !== undefined) {
      const known = sessions.get(String(sessionId))
      return known ? known.handleRequest(request, response) : answer(response, { error: 'Unknown session' }, 404)
    }
    const transport = new StreamableHTTPServerTransport({
      sessionIdGenerator: randomUUID,
      onsessioninitialized: (id) => void sessions.set(id, transport),
    })
    await serveTides(transport as Transport)
    return transport.handleRequest(request, response)
  }

  const listener = (request: IncomingMessage, response: ServerResponse) =>
    void respond(request, response).catch(() => response.destroy())
  const server = tls ? createSecureServer(tls, listener) : createServer(listener)
  server.listen(port, '127.0.0.1')
  await once(server, 'listening')
  const origin = `${tls ? 'https' : 'http'}://localhost:${(server.address() as AddressInfo).port}`
  return {
    origin,
    url: `${origin}/mcp`,
    expire() {
      access.clear()
      sessions.clear()
    },
    renewals: () => renewals,
    async close() {
      server.closeAllConnections()
      await new Promise((resolve) => server.close(resolve))
    },
  }
}

if (import.meta.main) await serveTides(new StdioServerTransport())
