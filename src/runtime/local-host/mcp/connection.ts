import { extractWWWAuthenticateParams } from '@modelcontextprotocol/sdk/client/auth.js'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { SSEClientTransport } from '@modelcontextprotocol/sdk/client/sse.js'
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import type { FetchLike, Transport } from '@modelcontextprotocol/sdk/shared/transport.js'
import { type CallToolResult, type Tool, ToolListChangedNotificationSchema } from '@modelcontextprotocol/sdk/types.js'
import { pause } from '#shared/clock.ts'
import type { PersonPrograms } from '../native/person-environment.ts'
import type { ProgramServer, WebServer } from './configuration.ts'
import { limited } from './limited-answer.ts'
import { SignInNeeded } from './sign-in-needed.ts'
import { isProtected, type SignInStore } from './sign-in-store.ts'

export type ServerTool = Pick<Tool, 'name' | 'description' | 'inputSchema'>

export interface ServerConnection {
  /** Asked for anew when the server says that they have changed, or when they must be `fresh`. */
  tools(fresh: boolean): Promise<readonly ServerTool[]>
  call(tool: string, input: Record<string, unknown>, signal: AbortSignal): Promise<CallToolResult>
  close(): Promise<void>
}

const connectLimitMs = 10_000
/** A program may have to be installed first, as `npx` does. One that ends is noticed at once. */
const startLimitMs = 45_000
const callLimitMs = 5 * 60_000
const mostPages = 20

/** Sends the person's sign-in along, and renews it when it has run out. */
function signedFetch({ url: server, headers }: WebServer, signIns: SignInStore): FetchLike {
  const hasOwnKey = Object.keys(headers).some((name) => name.toLowerCase() === 'authorization')
  return async (url, init) => {
    const send = (token?: string) => {
      const signed = new Headers(init?.headers)
      if (token !== undefined) signed.set('authorization', `Bearer ${token}`)
      return fetch(url, { ...init, headers: signed }).then(limited)
    }
    if (hasOwnKey || !isProtected(server)) return send()
    const signIn = signIns.find(server)
    let response = await send(signIn?.tokens.access_token)
    if (response.status !== 401) return response
    const renewed = signIn && (await signIns.renew(server, signIn))
    if (renewed) {
      await response.body?.cancel()
      response = await send(renewed.tokens.access_token)
      if (response.status !== 401) return response
    }
    await response.body?.cancel()
    throw new SignInNeeded(extractWWWAuthenticateParams(response))
  }
}

async function transportTo(
  way: ProgramServer | WebServer,
  signIns: SignInStore,
  programs: PersonPrograms,
): Promise<Transport> {
  if (way.kind === 'program') {
    const { command, args, cwd } = way
    const env = { ...(await programs.environment()), ...way.env }
    return new StdioClientTransport({ command, args: [...args], env, cwd, stderr: 'ignore' })
  }
  const options = { fetch: signedFetch(way, signIns), requestInit: { headers: way.headers } }
  const url = new URL(way.url)
  // Their types leave out that an absent session id may be undefined.
  return (
    way.isOld ? new SSEClientTransport(url, options) : new StreamableHTTPClientTransport(url, options)
  ) as Transport
}

export async function connectTo(
  way: ProgramServer | WebServer,
  signIns: SignInStore,
  programs: PersonPrograms,
  onClosed: () => void,
): Promise<ServerConnection> {
  const client = new Client({ name: 'quillmar-desktop', version: '1.0.0' })
  let tools: Promise<readonly ServerTool[]> | null = null
  client.onclose = onClosed
  client.setNotificationHandler(ToolListChangedNotificationSchema, () => void (tools = null))

  async function listTools(): Promise<readonly ServerTool[]> {
    if (!client.getServerCapabilities()?.tools) return []
    const found: ServerTool[] = []
    let cursor: string | undefined
    for (let page = 0; page < mostPages; page++) {
      const answer = await client.listTools(cursor === undefined ? {} : { cursor }, { timeout: connectLimitMs })
      found.push(...answer.tools)
      cursor = answer.nextCursor
      if (!cursor) break
    }
    return found
  }

  const transport = await transportTo(way, signIns, programs)
  try {
    const timeout = way.kind === 'program' ? startLimitMs : connectLimitMs
    // The older protocol knows no limit of its own.
    const tooLate = pause(timeout).then(() => Promise.reject(new Error('No answer')))
    await Promise.race([client.connect(transport, { timeout }), tooLate])
  } catch (error) {
    await client.close().catch(() => undefined)
    throw error
  }
  return {
    tools(fresh) {
      if (fresh) tools = null
      tools ??= listTools().catch((error: unknown) => {
        tools = null
        throw error
      })
      return tools
    },
    async call(name, input, signal) {
      // A server tells of its progress only to those who listen.
      const options = { signal, timeout: callLimitMs, resetTimeoutOnProgress: true, onprogress: () => undefined }
      return (await client.callTool({ name, arguments: input }, undefined, options)) as CallToolResult
    },
    close: () => client.close(),
  }
}
