import { createServer, type AddressInfo, type Socket } from 'node:net'
import type { Duplex } from 'node:stream'
import { onTestFinished } from 'vitest'

const succeeded = Buffer.from([5, 0, 0, 1, 0, 0, 0, 0, 0, 0])
const refused = Buffer.from([5, 4, 0, 1, 0, 0, 0, 0, 0, 0])

const nextBytes = (socket: Socket) => new Promise<Buffer>((resolve) => socket.once('data', resolve))

/**
 * Lets a browser here go the way that the browser of an agent's computer goes. It speaks SOCKS 5, as far as browsers need
 * it. Answers its port.
 */
export async function startEgressProxy(connect: (host: string, port: number) => Promise<Duplex>): Promise<number> {
  const open = new Set<Socket>()
  const server = createServer({ allowHalfOpen: true, noDelay: true }, async (socket) => {
    open.add(socket)
    socket.on('error', () => undefined).on('close', () => open.delete(socket))
    await nextBytes(socket)
    socket.write(Buffer.from([5, 0]))
    const request = await nextBytes(socket)
    const [, , , kind, length = 0] = request
    const isName = kind === 3
    const host = isName ? request.toString('latin1', 5, 5 + length) : request.subarray(4, 8).join('.')
    const port = request.readUInt16BE(isName ? 5 + length : 8)
    try {
      const stream = await connect(host, port)
      stream.on('error', () => socket.destroy()).on('close', () => socket.destroySoon())
      socket.on('close', () => stream.destroy())
      socket.write(succeeded)
      socket.pipe(stream).pipe(socket)
    } catch {
      socket.end(refused)
    }
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => {
    for (const socket of open) socket.destroy()
    server.close()
  })
  return (server.address() as AddressInfo).port
}
