import { Agent } from 'node:https'
import type { WebSocket } from 'ws'
import type { FindProxy } from './proxies.ts'

export interface SocketOptions {
  readonly protocols?: readonly string[]
  readonly headers?: Readonly<Record<string, string>>
  /** A message that is longer ends the socket. */
  readonly maxPayload?: number
}

/** Answers a socket that is still opening. Its caller listens before anything else happens. */
export type OpenSocket = (address: string, options?: SocketOptions) => Promise<WebSocket>

/** Sockets take the same way through the network as requests do. */
export function createSocketOpener(findProxy: FindProxy): OpenSocket {
  return async (address, { protocols = [], ...options } = {}) => {
    // Few need it, and none at the start.
    const { WebSocket } = await import('ws')
    const proxy = await findProxy(new URL(address.replace(/^ws/, 'http')))
    const agent = proxy && new Agent({ proxyEnv: { HTTPS_PROXY: proxy.address, NO_PROXY: proxy.exceptions } })
    return new WebSocket(address, [...protocols], {
      ...options,
      ...(agent && { agent }),
      perMessageDeflate: false,
      // Masks are for whoever reads along on the way. Nobody can, and without them twice as much passes.
      generateMask: () => undefined,
    })
  }
}
