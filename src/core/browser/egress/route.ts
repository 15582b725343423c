import { setMaxListeners } from 'node:events'
import type { WebSocket } from 'ws'
import type { EgressRouteState } from '#bridge/agent-browsers.ts'
import { isObject, type JsonObject } from '#shared/checks.ts'
import { parseJson } from '#shared/readers.ts'
import { createSlots } from '#shared/slots.ts'
import { ignoreFailure } from '../../ignore-failure.ts'
import type { OpenSocket } from '../../service/service-socket.ts'
import { type Dial, dialPublicDestination } from './dial.ts'
import { carryStream, messageLimit } from './stream.ts'

export interface RouteOptions {
  readonly openSocket: OpenSocket
  /** `wss:`, or `ws:` for a service on this machine. */
  readonly protocol?: string
  readonly dial?: Dial
  readonly changed?: (state: EgressRouteState) => void
}

/** The way of one agent's web traffic through this computer. A closed one never opens again. */
export interface BrowserEgressRoute {
  /** The first state that the service says. */
  ready(): Promise<EgressRouteState>
  status(): EgressRouteState
  /** Answers the state that confirms it. */
  setEnabled(enabled: boolean): Promise<EgressRouteState>
  renew(address: string): void
  close(): void
}

const textLimit = 4096
const streamLimit = 128
/** A page with pictures from many places asks for more at once. Its browser needs most of them only for a moment. */
const waitingLimit = 1024
const answerTimeoutMs = 10_000
const streamId = /^[0-9a-f]{64}$/

function parseRoute(address: string, protocol: string): URL | null {
  const url = URL.parse(address)
  const isRoute =
    url?.protocol === protocol && url.pathname === '/egress' && !url.username && !url.password && !url.hash
  return isRoute ? url : null
}

export function openBrowserEgressRoute(address: string, options: RouteOptions): BrowserEgressRoute {
  const { openSocket, protocol = 'wss:', dial = dialPublicDestination, changed = () => {} } = options
  const parsed = parseRoute(address, protocol)
  if (!parsed) throw new Error('Invalid browser route')
  let url = parsed
  let state: EgressRouteState = { enabled: true, connected: false }
  let socket: WebSocket | null = null
  let isAnswering = true
  const lifetime = new AbortController()
  setMaxListeners(0, lifetime.signal)
  const streams = new Set<string>()
  const withSlot = createSlots(streamLimit)
  const first = Promise.withResolvers<EgressRouteState>()
  // Not everybody waits for it.
  ignoreFailure(first.promise)
  let pending: (PromiseWithResolvers<EgressRouteState> & { enabled: boolean; stopTimer(): void }) | null = null

  const later = () => {
    const timer = setTimeout(close, answerTimeoutMs)
    return () => clearTimeout(timer)
  }
  const stopOpenTimer = later()

  function publish(next: EgressRouteState): void {
    state = next
    changed(next)
  }

  function close(): void {
    if (lifetime.signal.aborted) return
    const error = new Error('Browser route disconnected')
    lifetime.abort(error)
    stopOpenTimer()
    pending?.stopTimer()
    pending?.reject(error)
    first.reject(error)
    socket?.terminate()
    publish({ ...state, connected: false })
  }

  const isOpen = () => socket !== null && socket.readyState === socket.OPEN
  const send = (message: object) => {
    if (isOpen()) socket!.send(JSON.stringify(message))
  }

  async function connect(id: string, host: unknown, port: unknown): Promise<void> {
    const reject = (reason: string) => send({ type: 'reject', id, reason })
    if (streams.size >= waitingLimit) return reject('unavailable')
    streams.add(id)
    const streamAddress = () => {
      const target = new URL(url)
      target.pathname = '/stream'
      target.searchParams.delete('ticket')
      target.searchParams.set('id', id)
      return target.href
    }
    const { signal } = lifetime
    const carry = () => carryStream({ host, port, dial, openSocket, signal, address: streamAddress })
    const late = AbortSignal.any([signal, AbortSignal.timeout(answerTimeoutMs)])
    const refusal = await withSlot(carry, late).catch(() => 'unavailable')
    streams.delete(id)
    if (refusal) reject(refusal)
  }

  function hearState({ enabled, initial }: JsonObject & { enabled: boolean }): void {
    stopOpenTimer()
    publish({ enabled, connected: true })
    first.resolve(state)
    if (!pending || initial || pending.enabled !== enabled) return
    pending.stopTimer()
    pending.resolve(state)
    pending = null
  }

  function hear(data: Buffer, isBinary: boolean): void {
    const message = isBinary || data.length > textLimit ? null : parseJson(data.toString())
    if (!isObject(message)) return close()
    const { type, enabled, id, host, port } = message
    if (type === 'state' && typeof enabled === 'boolean') return hearState({ ...message, enabled })
    const isConnect = type === 'connect' && typeof id === 'string' && streamId.test(id) && !streams.has(id)
    if (!isConnect) return close()
    void connect(id, host, port)
  }

  async function open(): Promise<void> {
    const opened = await openSocket(url.href, { maxPayload: messageLimit })
    opened.on('error', close)
    if (lifetime.signal.aborted) return opened.terminate()
    socket = opened
    opened.on('close', close)
    opened.on('pong', () => (isAnswering = true))
    opened.on('message', (data: Buffer, isBinary) => {
      if (!lifetime.signal.aborted) hear(data, isBinary)
    })
    opened.on('open', () => {
      if (pending) send({ type: pending.enabled ? 'enable' : 'disable' })
    })
  }
  open().catch(close)

  return {
    ready: () => first.promise,
    status: () => state,
    async setEnabled(enabled) {
      if (typeof enabled !== 'boolean' || lifetime.signal.aborted || pending) {
        throw new Error('Browser route is busy or disconnected')
      }
      pending = { ...Promise.withResolvers<EgressRouteState>(), enabled, stopTimer: later() }
      send({ type: enabled ? 'enable' : 'disable' })
      return pending.promise
    },
    renew(next) {
      const renewed = parseRoute(next, protocol)
      if (renewed?.host !== url.host || !isOpen()) throw new Error('Browser route changed')
      // Another network, and the line is cut without a word.
      if (!isAnswering) throw new Error('Browser route disconnected')
      isAnswering = false
      socket!.ping()
      url = renewed
      send({ type: 'renew', ticket: renewed.searchParams.get('ticket') })
    },
    close,
  }
}
