import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, test, vi } from 'vitest'
import { proxyVariable } from '#machine/proxy-variable.ts'
import { takeWayOut } from './way-out.ts'

test('a kind of proxy that Node does not speak with leaves the direct way', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => undefined)
  const server = createServer((_, response) => response.end('Here'))
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const proxy = 'socks4://proxy.example:1080'
  const changeWayOut = takeWayOut({ [proxyVariable]: JSON.stringify({ http_proxy: proxy, https_proxy: proxy }) })
  changeWayOut()
  const answer = await fetch(`http://127.0.0.1:${(server.address() as AddressInfo).port}`)
  expect(await answer.text()).toBe('Here')
  server.close()
})
