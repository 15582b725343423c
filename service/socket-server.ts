import type { IncomingMessage, Server } from 'node:http'
import { type WebSocket, WebSocketServer } from 'ws'

type Serve = (socket: WebSocket, address: URL, request: IncomingMessage) => void

export interface SocketServer {
  /** Serves the sockets of one path. */
  on(path: string, serve: Serve): void
  attach(server: Server): void
  close(): void
}

export function createSocketServer(): SocketServer {
  const routes = new Map<string, Serve>()
  const server = new WebSocketServer({ noServer: true, perMessageDeflate: false })
  return {
    on: (path, serve) => void routes.set(path, serve),
    attach(http) {
      http.on('upgrade', (request, connection, head) => {
        const address = new URL(request.url ?? '/', 'http://stand-in')
        const serve = routes.get(address.pathname)
        if (!serve) return connection.destroy()
        server.handleUpgrade(request, connection, head, (socket) => {
          // A close follows.
          socket.on('error', () => undefined)
          serve(socket, address, request)
        })
      })
    },
    close() {
      for (const socket of server.clients) socket.terminate()
    },
  }
}
