import { expect, test, vi } from 'vitest'
import { createEvent } from '#platform/event.ts'
import { startHttpServer } from '../testing/http-server.ts'
import { createHttpClient } from './http-client.ts'
import { createProxyFinder } from './proxies.ts'

const service = 'http://service.invalid/path'

test.each([
  ['the environment names it', { http_proxy: 'PROXY' }, null, service, true],
  ['in capitals, without a scheme', { HTTP_PROXY: 'HOST' }, null, service, true],
  ['one for everything', { ALL_PROXY: 'PROXY' }, null, service, true],
  ['only one for other addresses', { https_proxy: 'PROXY' }, null, service, false],
  ['the host is an exception', { http_proxy: 'PROXY', no_proxy: 'a.example, .invalid' }, null, service, false],
  ['the desktop names it', {}, 'PROXY', service, true],
  ['the service runs on this machine', { http_proxy: 'PROXY' }, 'PROXY', 'SERVER', false],
])('goes through a proxy or not: %s', async (_, environment, desktopProxy, address, isUsed) => {
  const asked: string[] = []
  const proxy = await startHttpServer((request, response) => {
    asked.push(request.url!)
    response.end()
  })
  const server = await startHttpServer((__, response) => void response.end())
  const real = (text: string) =>
    text.replace('PROXY', proxy).replace('HOST', new URL(proxy).host).replace('SERVER', server)
  const findProxy = createProxyFinder(
    Object.fromEntries(Object.entries(environment).map(([name, value]) => [name, real(value)])),
    { proxyFor: async () => desktopProxy && real(desktopProxy), onChanged: createEvent().subscribe },
  )
  const { fetch } = createHttpClient(findProxy)
  await fetch(real(address)).catch((error) => expect(error.kind).toBe('network'))
  expect(asked).toEqual(isUsed ? [service] : [])
})

test('after a change of network no request takes an old connection, and a running one goes on', async () => {
  const ports: number[] = []
  let finish = () => {}
  const origin = await startHttpServer((request, response) => {
    ports.push(request.socket.remotePort!)
    if (request.url === '/slow') finish = () => response.end('done')
    else response.end()
  })
  const { fetch, dropIdleConnections } = createHttpClient()
  const read = async (path: string) => (await fetch(origin + path)).text()
  const readOften = async () => {
    ports.length = 0
    for (let count = 0; count < 6; count++) await read('/')
    return new Set(ports)
  }
  const before = await readOften()
  expect(before.size).toBeLessThan(6)
  const slow = read('/slow')
  await vi.waitFor(() => expect(ports).toHaveLength(7))
  dropIdleConnections()
  expect(before.isDisjointFrom(await readOften())).toBe(true)
  finish()
  expect(await slow).toBe('done')
})
