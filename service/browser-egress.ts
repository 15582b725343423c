import { randomBytes } from 'node:crypto'
import type { Duplex } from 'node:stream'
import { createWebSocketStream, WebSocket } from 'ws'
import { z } from 'zod'
import {
  type Api,
  checked,
  json,
  optionalText,
  organizationPath,
  orletPath,
  pageOf,
  readBody,
  readQuery,
} from './http.ts'
import { agentOf, organizationOf, type Service } from './service.ts'
import type { SocketServer } from './socket-server.ts'

export interface BrowserEgress {
  /** Opens a connection of the agent's computer through somebody's own. */
  connect(agentId: string, host: string, port: number): Promise<Duplex>
}

interface Route {
  readonly socket: WebSocket
  readonly streams: Map<string, PromiseWithResolvers<Duplex>>
}

/** Whether an agent's browser should go through a computer of its people, and whether one is there. */
export interface EgressPreferences {
  of(agentId: string): { readonly enabled: boolean; readonly connected: boolean }
}

const leaseMs = 90_000
const message = z.discriminatedUnion('type', [
  z.object({ type: z.enum(['enable', 'disable']) }),
  z.object({ type: z.literal('renew'), ticket: z.string() }),
  z.object({ type: z.literal('reject'), id: z.string(), reason: z.enum(['blocked', 'unavailable']) }),
])

/** The end of the routes in the service: agents' computers come in here and go out at people's. */
export function addBrowserEgressRoutes(
  api: Api,
  service: Service,
  sockets: SocketServer,
): BrowserEgress & EgressPreferences {
  const wanted = new Set<string>()
  const routes = new Map<string, Route>()
  const tickets = new Map<string, string>()

  api.get(`${organizationPath}/agents/browser_egress/candidates`, (c) => {
    const { cursor, limit } = readQuery(c, { cursor: optionalText, limit: optionalText })
    const agents = organizationOf(service, c).agents.filter(({ id, canManage }) => canManage && wanted.has(id))
    const { items, next } = pageOf(agents, cursor, Number(limit ?? 100))
    return json({ agents: items.map(({ id }) => ({ id })), pagination: { next } })
  })

  api.post(`${orletPath}/computer/egress`, async (c) => {
    await readBody(c, { prepare: z.boolean() })
    const { id } = agentOf(service, c)
    const ticket = randomBytes(24).toString('base64url')
    tickets.set(ticket, id)
    setTimeout(() => tickets.delete(ticket), leaseMs).unref()
    const url = new URL(`/egress?ticket=${ticket}`, service.runs.origin.replace(/^http/, 'ws'))
    return json({ url: url.href, expires_at: new Date(Date.now() + leaseMs).toISOString() })
  })

  sockets.on('/egress', (socket, { searchParams }) => {
    const agentId = tickets.get(searchParams.get('ticket') ?? '')
    if (agentId === undefined) return socket.close()
    routes.get(agentId)?.socket.close()
    const route: Route = { socket, streams: new Map() }
    routes.set(agentId, route)
    const tell = (more?: object) =>
      socket.send(JSON.stringify({ type: 'state', enabled: wanted.has(agentId), ...more }))
    tell({ initial: true })
    socket.on('message', (data: Buffer) => {
      const frame = checked(message, JSON.parse(data.toString()))
      if (frame.type === 'reject') return route.streams.get(frame.id)?.reject(new Error(frame.reason))
      if (frame.type === 'renew') return tickets.get(frame.ticket) === agentId ? undefined : socket.close()
      if (frame.type === 'enable') wanted.add(agentId)
      else wanted.delete(agentId)
      tell()
    })
    socket.on('close', () => {
      if (routes.get(agentId) === route) routes.delete(agentId)
      for (const { reject } of route.streams.values()) reject(new Error('unavailable'))
    })
  })

  sockets.on('/stream', (socket, { searchParams }) => {
    const id = searchParams.get('id') ?? ''
    const stream = [...routes.values()].find(({ streams }) => streams.has(id))?.streams.get(id)
    if (!stream) return socket.close()
    stream.resolve(createWebSocketStream(socket))
  })

  return {
    of: (agentId) => ({ enabled: wanted.has(agentId), connected: routes.has(agentId) }),
    async connect(agentId, host, port) {
      const route = routes.get(agentId)
      if (!route) throw new Error('No computer takes part.')
      const id = randomBytes(32).toString('hex')
      const stream = Promise.withResolvers<Duplex>()
      route.streams.set(id, stream)
      route.socket.send(JSON.stringify({ type: 'connect', id, host, port }))
      try {
        return await stream.promise
      } finally {
        route.streams.delete(id)
      }
    },
  }
}
