import { randomBytes } from 'node:crypto'
import type { WebSocket } from 'ws'
import { z } from 'zod'
import { isObject } from '#shared/checks.ts'
import { parseJson } from '#shared/readers.ts'
import { type Api, type Call, json, organizationPath, readBody, Refusal, text } from './http.ts'
import { organizationOf, type Service } from './service.ts'
import type { SocketServer } from './socket-server.ts'
import { type Device, newId } from './workspace.ts'

/** What an agent wants a browser on a computer to do. */
export interface BrowserOrder {
  readonly deviceId: string
  readonly agentId: string
  readonly command: string
  readonly arguments?: object
}

const response = z.union([
  z.object({ ok: z.literal(true), result: z.record(text, z.unknown()) }),
  z.object({ ok: z.literal(false), code: text, error: text }),
])
export type BrowserAnswer = z.infer<typeof response>

export interface BrowserOperations {
  /** Only from within this process: whoever could order over the network would use somebody's browser. */
  order(order: BrowserOrder): Promise<BrowserAnswer>
  /** How many computers listen. */
  listening(): number
  /** Cuts the line to all of them, without a word. */
  cutLines(): void
}

interface Operation extends Required<BrowserOrder> {
  readonly id: string
  claimToken: string | null
  finish(answer: BrowserAnswer): void
}

const pingMs = 3_000

/** Brings agents' orders to the browsers of people's computers. */
export function addBrowserOperationRoutes(api: Api, service: Service, sockets: SocketServer): BrowserOperations {
  const open = new Map<string, Operation>()
  const listeners = new Map<WebSocket, { readonly deviceId: string; readonly identifier: string }>()
  const path = `${organizationPath}/devices/:device/browser_operations`

  const deviceOf = (c: Call): Device => {
    const device = organizationOf(service, c).devices.find(({ id }) => id === c.req.param('device'))
    if (!device || device.revoked_at) throw new Refusal(404, 'The computer does not exist.')
    return device
  }
  const operationOf = (c: Call): Operation => {
    const operation = open.get(c.req.param('operation') ?? '')
    if (!operation || operation.deviceId !== deviceOf(c).id) throw new Refusal(404, 'Nobody asked for that.')
    return operation
  }

  api.get(path, (c) => {
    const { id: deviceId } = deviceOf(c)
    const waiting = [...open.values()].filter((one) => one.deviceId === deviceId && one.claimToken === null)
    return json({ operations: waiting.map(({ id }) => ({ id })) })
  })

  api.post(`${path}/:operation/claim`, async (c) => {
    await readBody(c, {})
    const operation = operationOf(c)
    if (operation.claimToken !== null) throw new Refusal(409, 'Another program does that.')
    operation.claimToken = randomBytes(32).toString('base64url')
    const agent = organizationOf(service, c).agents.find(({ id }) => id === operation.agentId)
    return json({
      id: operation.id,
      claim_token: operation.claimToken,
      command: operation.command,
      arguments: operation.arguments,
      agent: { id: operation.agentId, name: agent?.name ?? '' },
      conversation_id: 'main',
      user_browser_access: deviceOf(c).user_browser_access,
    })
  })

  api.post(`${path}/:operation/finish`, async (c) => {
    const body = await readBody(c, { claim_token: text, response })
    const operation = operationOf(c)
    if (operation.claimToken !== body.claim_token) throw new Refusal(409, 'Another program does that.')
    open.delete(operation.id)
    operation.finish(body.response)
    return json({})
  })

  sockets.on('/api/cable', (socket, _, { headers }) => {
    const send = (frame: object) => socket.send(JSON.stringify(frame))
    const session = service.sessions.find(headers.authorization?.replace(/^Bearer /, '') ?? '')
    const user = service.workspace.users.find(({ id }) => id === session?.userId)
    if (!user) return socket.close()
    send({ type: 'welcome' })
    const pings = setInterval(() => send({ type: 'ping', message: Math.floor(Date.now() / 1000) }), pingMs)
    socket.on('close', () => {
      clearInterval(pings)
      listeners.delete(socket)
    })
    socket.on('message', (data: Buffer) => {
      const frame = parseJson(data.toString())
      const identifier = isObject(frame) && frame.command === 'subscribe' ? frame.identifier : null
      const channel = typeof identifier === 'string' ? parseJson(identifier) : null
      if (typeof identifier !== 'string' || !isObject(channel)) return
      const organization = service.workspace.organizations.find(({ id }) => id === channel.organization_id)
      const device = organization?.devices.find(({ id }) => id === channel.device_id)
      const isTheirs = user.organizationIds.includes(organization?.id ?? '') && device && !device.revoked_at
      if (!isTheirs || channel.channel !== 'DeviceBrowserChannel') {
        return send({ type: 'reject_subscription', identifier })
      }
      listeners.set(socket, { deviceId: device.id, identifier })
      send({ type: 'confirm_subscription', identifier })
    })
  })

  function order(order: BrowserOrder): Promise<BrowserAnswer> {
    const { promise, resolve } = Promise.withResolvers<BrowserAnswer>()
    const id = newId('device_browser_operation')
    open.set(id, { arguments: {}, ...order, id, claimToken: null, finish: resolve })
    for (const [socket, { deviceId, identifier }] of listeners) {
      if (deviceId === order.deviceId) socket.send(JSON.stringify({ identifier, message: { type: 'pending' } }))
    }
    return promise
  }

  service.runs.lookAtBrowser = async (agentId) => {
    const [computer] = listeners.values()
    if (!computer) return 'None of your computers lets me use its browser. You can turn that on in **Devices**.'
    const ask = (command: string, more = {}) =>
      order({ deviceId: computer.deviceId, agentId, command, arguments: { browser: 'user', ...more } })
    const shared = await ask('share_tab')
    if (!shared.ok) return shared.error
    const read = await ask('read', { tab_id: shared.result.tab_id })
    if (!read.ok) return read.error
    const { title, text: words, controls } = read.result
    const count = Array.isArray(controls) ? controls.length : 0
    return `You have **${String(title)}** open. I can see it now, with ${count === 1 ? 'one control' : `${count} controls`}. It begins with:\n\n> ${String(words).split('\n')[0]}`
  }

  return {
    order,
    listening: () => listeners.size,
    cutLines() {
      for (const socket of listeners.keys()) socket.terminate()
    },
  }
}
