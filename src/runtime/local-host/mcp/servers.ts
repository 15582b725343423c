import { pause } from '#shared/clock.ts'
import type { OpenClawServer, OpenClawToolsReport } from '#shared/local-agents/records.ts'
import type { PersonPrograms } from '../native/person-environment.ts'
import { type McpServer, readMcpServers } from './configuration.ts'
import type { ServerConnection, ServerTool } from './connection.ts'
import { SignInNeeded } from './sign-in-needed.ts'
import type { SignInStore } from './sign-in-store.ts'

/** Programs of servers that nobody uses should not stay for ever. */
const idleLimitMs = 10 * 60_000
/** A message should not wait again for a server that did not answer a moment ago. */
const restAfterFailureMs = 5 * 60_000
/** Nor for long for one that is still starting. */
const patienceMs = 10_000

export interface UsableServer {
  readonly name: string
  readonly tools: readonly ServerTool[]
  readonly call: ServerConnection['call']
}

interface Look {
  readonly name: string
  /** Null when it cannot be used. */
  readonly server: UsableServer | null
  /** Null for a server without one. */
  readonly signIn: 'connected' | 'connect' | 'unavailable' | null
}

type ServersReport = Pick<OpenClawToolsReport, 'servers' | 'mcpIssue' | 'mcpOAuth'>

export interface McpServers {
  /** The person's file that names them, if they have chosen one. */
  file(): string | null
  list(): Promise<readonly McpServer[]>
  /** Asks the server itself, and fails with `SignInNeeded` where the person must sign in first. */
  open(server: McpServer): Promise<UsableServer>
  /** What a turn can use now. */
  usable(): Promise<readonly UsableServer[]>
  /** Tries them all. */
  report(): Promise<ServersReport>
  /** Ends the connections, since another file was chosen or the host ends. */
  close(): Promise<void>
}

/** The MCP servers that the person's file names, each reached when it is first needed. */
export function createMcpServers(
  file: () => string | null,
  signIns: SignInStore,
  programs: PersonPrograms,
): McpServers {
  const connections = new Map<string, Promise<ServerConnection>>()
  const idleTimers = new Map<string, NodeJS.Timeout>()
  /** How many wait for an answer of a server. */
  const users = new Map<string, number>()
  const failures = new Map<string, number>()

  async function list(): Promise<readonly McpServer[]> {
    const path = file()
    return (path === null ? null : await readMcpServers(path)) ?? []
  }

  function drop(id: string, connection: Promise<ServerConnection>): void {
    if (connections.get(id) !== connection) return
    connections.delete(id)
    clearTimeout(idleTimers.get(id))
    idleTimers.delete(id)
  }

  function connect({ way }: McpServer, id: string): Promise<ServerConnection> {
    const known = connections.get(id)
    if (known) return known
    const opening = (async () => {
      if (!way) throw new Error('This entry names no server')
      const { connectTo } = await import('./connection.ts')
      return connectTo(way, signIns, programs, () => drop(id, opening))
    })()
    connections.set(id, opening)
    opening.catch(() => drop(id, opening))
    return opening
  }

  function keepOpen(id: string, connection: Promise<ServerConnection>): void {
    clearTimeout(idleTimers.get(id))
    if (connections.get(id) !== connection) return
    const end = () => {
      // Some tools need longer, and tell of their progress meanwhile.
      if (users.get(id)) keepOpen(id, connection)
      else void connection.then((open) => open.close()).catch(() => undefined)
    }
    idleTimers.set(id, setTimeout(end, idleLimitMs).unref())
  }

  async function use<T>(server: McpServer, id: string, work: (connection: ServerConnection) => Promise<T>): Promise<T> {
    const connecting = connect(server, id)
    const connection = await connecting
    keepOpen(id, connecting)
    users.set(id, (users.get(id) ?? 0) + 1)
    try {
      return await work(connection)
    } catch (error) {
      // No answer of the server: it may have been started anew, and know nothing of this connection.
      if (!(error instanceof Error && error.name === 'McpError')) {
        drop(id, connecting)
        // Others may still wait for their answers.
        setTimeout(() => void connection.close().catch(() => undefined), idleLimitMs).unref()
      }
      throw error
    } finally {
      users.set(id, users.get(id)! - 1)
      keepOpen(id, connecting)
    }
  }

  async function open(server: McpServer, fresh = true): Promise<UsableServer> {
    // A changed entry is another server.
    const id = JSON.stringify(server.way)
    const isKnown = connections.has(id)
    const listTools = () => use(server, id, (connection) => connection.tools(fresh))
    try {
      const tools = await listTools().catch((error: unknown) => {
        if (!isKnown || error instanceof SignInNeeded) throw error
        return listTools()
      })
      failures.delete(id)
      return {
        name: server.name,
        tools,
        call: (...args) => use(server, id, (connection) => connection.call(...args)),
      }
    } catch (error) {
      if (!(error instanceof SignInNeeded)) failures.set(id, performance.now())
      throw error
    }
  }

  async function lookAt(server: McpServer, fresh: boolean): Promise<Look> {
    const { name, way } = server
    const isSignedIn = () => way?.kind === 'web' && signIns.find(way.url) !== null
    try {
      return { name, server: await open(server, fresh), signIn: isSignedIn() ? 'connected' : null }
    } catch (error) {
      if (error instanceof SignInNeeded) return { name, server: null, signIn: 'connect' }
      return { name, server: null, signIn: isSignedIn() ? 'unavailable' : null }
    }
  }

  async function lookInTime(server: McpServer): Promise<Look | null> {
    const look = await Promise.race([lookAt(server, false), pause(patienceMs).then(() => null)])
    // It rests until it has started after all.
    if (!look) failures.set(JSON.stringify(server.way), performance.now())
    return look
  }

  return {
    file,
    list,
    open: (server) => open(server),

    async usable() {
      const now = performance.now()
      const rests = ({ way }: McpServer) =>
        now - (failures.get(JSON.stringify(way)) ?? -restAfterFailureMs) < restAfterFailureMs
      const looks = await Promise.all((await list()).filter((server) => !rests(server)).map(lookInTime))
      return looks.flatMap((look) => look?.server ?? [])
    },

    async report() {
      const path = file()
      const servers = path === null ? [] : await readMcpServers(path)
      if (!servers) return { servers: [], mcpIssue: 'The MCP configuration file cannot be read.' }
      const looks = await Promise.all(servers.map((one) => lookAt(one, true)))
      return {
        servers: looks.map(({ name, server, signIn }): OpenClawServer => ({
          name,
          tools: server?.tools.map((tool) => tool.name) ?? [],
          ...(!server && signIn !== 'connect' && { unavailable: true }),
        })),
        mcpOAuth: Object.fromEntries(looks.flatMap(({ name, signIn }) => (signIn ? [[name, signIn]] : []))),
      }
    },

    async close() {
      failures.clear()
      const open = [...connections]
      for (const [id, connection] of open) drop(id, connection)
      await Promise.allSettled(open.map(async ([, connection]) => (await connection).close()))
    },
  }
}
