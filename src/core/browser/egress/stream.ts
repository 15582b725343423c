import type { Socket } from 'node:net'
import { once } from 'node:events'
import { pipeline } from 'node:stream/promises'
import type { WebSocket } from 'ws'
import type { OpenSocket } from '../../service/service-socket.ts'
import { blockedDestination, type Dial } from './dial.ts'

export interface StreamOptions {
  readonly host: unknown
  readonly port: unknown
  readonly dial: Dial
  readonly openSocket: OpenSocket
  /** Where the service waits for the bytes. */
  address(): string
  /** Ends the stream, whatever it is doing. */
  readonly signal: AbortSignal
}

export type StreamRefusal = 'blocked' | 'unavailable'

export const messageLimit = 65_536
const openTimeoutMs = 10_000

/**
 * Carries the bytes between a web server and the service until both have said everything. Answers why the server could
 * not be reached, and null otherwise.
 */
export async function carryStream(options: StreamOptions): Promise<StreamRefusal | null> {
  const { host, port, dial, openSocket, address } = options
  const late = new AbortController()
  const timer = setTimeout(() => late.abort(), openTimeoutMs)
  const signal = AbortSignal.any([options.signal, late.signal])
  let server: Socket | null = null
  let socket: WebSocket | null = null
  try {
    server = await dial(host, port, { signal })
    // Whoever waits hears of it too.
    server.on('error', () => undefined)
    if (server.connecting) await once(server, 'connect', { signal })
  } catch (error) {
    clearTimeout(timer)
    server?.destroy()
    return (error as NodeJS.ErrnoException).code === blockedDestination ? 'blocked' : 'unavailable'
  }

  try {
    const { createWebSocketStream } = await import('ws')
    socket = await openSocket(address(), { maxPayload: messageLimit })
    socket.on('error', () => undefined)
    const bytes = createWebSocketStream(socket)
    // It fails with its socket, also while nobody reads it yet.
    bytes.on('error', () => undefined)
    await once(socket, 'open', { signal })
    clearTimeout(timer)
    await Promise.all([
      pipeline(server, bytes, { signal: options.signal }),
      pipeline(bytes, server, { signal: options.signal }),
    ])
  } catch {
    // One side went away, and the other is told by its end.
  } finally {
    clearTimeout(timer)
    server.destroy()
    socket?.terminate()
  }
  return null
}
