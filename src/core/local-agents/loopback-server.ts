import { randomBytes } from 'node:crypto'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { closeServer, hasBearer } from '#machine/own-server.ts'

/** A server for programs of ours on this machine: nobody else knows its token. */
export interface LoopbackServer {
  readonly port: number
  readonly token: string
  /** Stops listening and cuts every connection. */
  close(): Promise<void>
}

interface LoopbackServerOptions {
  readonly path: string
  /** For the whole request. */
  readonly requestTimeoutMs: number
  /** Says that no port was to be had. */
  readonly unavailable: string
  /** Also refuses what a browser sends for a web page. */
  readonly refuseOrigin?: boolean
  answer(request: IncomingMessage, response: ServerResponse): Promise<void>
  /** The answer after a failure; without an answer of its own the connection is cut. */
  failed(error: unknown, response: ServerResponse): void
}

export async function startLoopbackServer(options: LoopbackServerOptions): Promise<LoopbackServer> {
  const token = randomBytes(32).toString('hex')
  const server = createServer(
    {
      requestTimeout: options.requestTimeoutMs,
      headersTimeout: 5_000,
      // Otherwise both are looked at only twice a minute.
      connectionsCheckingInterval: 1_000,
    },
    (request, response) => {
      const isKnown = request.url === options.path && hasBearer(request, token)
      if (!isKnown || (options.refuseOrigin && request.headers.origin !== undefined)) {
        response.writeHead(403).end()
        return
      }
      options.answer(request, response).catch((error: unknown) => {
        if (response.headersSent) response.destroy()
        else options.failed(error, response)
      })
    },
  )
  await new Promise<void>((resolve) => {
    server.once('error', () => resolve())
    server.listen(0, '127.0.0.1', resolve)
  })
  const address = server.address() as AddressInfo | null
  if (!address) throw new Error(options.unavailable)
  server.unref()
  return {
    port: address.port,
    token,
    close: () => closeServer(server),
  }
}
