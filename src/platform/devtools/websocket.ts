import { once } from 'node:events'
import WebSocket from 'ws'
import { createEvent } from '../event.ts'
import type { MessageLink } from './connection.ts'

function bytesAsBase64(this: Record<string, unknown>, key: string, value: unknown): unknown {
  // Not the value, which a buffer has already turned into a list of numbers.
  const own = this[key]
  return own instanceof Uint8Array ? own.toBase64() : value
}

/** For a browser that somebody else started, by the address that it printed. */
export async function webSocketLink(address: string, signal?: AbortSignal): Promise<MessageLink> {
  const socket = new WebSocket(address, { perMessageDeflate: false, maxPayload: 256 * 1024 * 1024 })
  const message = createEvent<unknown>()
  const closed = createEvent()
  socket.on('message', (data: Buffer) => message.raise(JSON.parse(data.toString())))
  socket.on('close', () => closed.raise())
  try {
    await once(socket, 'open', signal && { signal })
  } catch (error) {
    socket.on('error', () => undefined)
    socket.terminate()
    throw error
  }
  // A close event follows every error.
  socket.on('error', () => undefined)
  return {
    send: (sent) => socket.send(JSON.stringify(sent, bytesAsBase64)),
    close: () => socket.close(),
    onMessage: message.subscribe,
    onClosed: closed.subscribe,
  }
}
