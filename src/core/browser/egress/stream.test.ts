import { once } from 'node:events'
import { type AddressInfo, connect, createServer } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { createSocketOpener } from '../../service/service-socket.ts'
import { carryStream } from './stream.ts'

test('a stream ends quietly while the service has not taken it yet', async () => {
  // It takes connections, and says nothing.
  const server = createServer().listen(0, '127.0.0.1')
  onTestFinished(() => void server.close())
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  const end = new AbortController()
  const isOver = carryStream({
    host: 'site.example',
    port: 80,
    dial: async () => connect(port, '127.0.0.1'),
    openSocket: createSocketOpener(async () => null),
    address: () => `ws://127.0.0.1:${port}/`,
    signal: end.signal,
  })
  for (let connections = 0; connections < 2; connections++) await once(server, 'connection')
  end.abort()
  expect(await isOver).toBeNull()
})
