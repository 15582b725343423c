import type { WebSocket } from 'ws'
import { isObject } from '#shared/checks.ts'
import { type Clock, systemClock } from '#shared/clock.ts'
import { parseJson } from '#shared/readers.ts'
import type { OpenSocket } from '../../service/service-socket.ts'
import { bearer } from '../../service/credentials.ts'

export interface BrowserOperationsTarget {
  readonly token: string
  readonly organizationId: string
  readonly deviceId: string
}

export interface CableOptions {
  readonly origin: string
  readonly target: BrowserOperationsTarget
  readonly openSocket: OpenSocket
  /** There may be something to do: now that the service will say so, and whenever it does. */
  onPending(): void
  retryMs?(attempt: number): number
  readonly livenessMs?: number
  readonly clock?: Clock
}

/** How often in vain counts for a subscription that the service refused. */
const refusedAttempt = 5

/** Hears from the service when agents want something of this computer. Answers what ends it. */
export function followCable(options: CableOptions): () => void {
  const { origin, target, openSocket, onPending, livenessMs = 15_000, clock = systemClock } = options
  const { retryMs = (attempt: number) => Math.min(30_000, 1_000 * 2 ** attempt) } = options
  const identifier = JSON.stringify({
    channel: 'DeviceBrowserChannel',
    organization_id: target.organizationId,
    device_id: target.deviceId,
  })
  let socket: WebSocket | null = null
  let isClosed = false
  let attempt = 0
  let stopRetry = () => {}
  let stopLiveness = () => {}

  function hear(current: WebSocket, text: string): void {
    const frame = parseJson(text)
    if (frame === null) return
    stayAlive(current)
    if (!isObject(frame)) return
    if (frame.type === 'welcome') return current.send(JSON.stringify({ command: 'subscribe', identifier }))
    if (frame.identifier !== identifier) return
    if (frame.type === 'confirm_subscription') {
      attempt = 0
      onPending()
    } else if (frame.type === 'reject_subscription') {
      attempt = Math.max(attempt, refusedAttempt)
      current.close()
    } else if (isObject(frame.message) && frame.message.type === 'pending') onPending()
  }

  /** The service says something every few seconds. One that is silent has gone without a word. */
  function stayAlive(current: WebSocket): void {
    stopLiveness()
    stopLiveness = clock.after(livenessMs, () => current.terminate())
  }

  function connectLater(): void {
    socket = null
    stopLiveness()
    if (!isClosed) stopRetry = clock.after(retryMs(attempt++), () => void connect())
  }

  async function connect(): Promise<void> {
    const url = new URL('/api/cable', origin.replace(/^http/, 'ws'))
    const headers = { ...bearer(target), Origin: origin }
    const opened = await openSocket(url.href, { protocols: ['actioncable-v1-json'], headers }).catch(() => null)
    if (!opened) return connectLater()
    // A close follows.
    opened.on('error', () => undefined)
    if (isClosed) return opened.terminate()
    socket = opened
    stayAlive(opened)
    opened.on('message', (data: Buffer, isBinary) => {
      if (socket === opened && !isBinary) hear(opened, data.toString())
    })
    opened.on('close', () => {
      if (socket === opened) connectLater()
    })
  }

  void connect()
  return () => {
    isClosed = true
    stopRetry()
    stopLiveness()
    socket?.close()
    socket = null
  }
}
