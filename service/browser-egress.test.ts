import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo, Server } from 'node:net'
import { chromium } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { findChromium } from '#platform/linux/find-chromium.ts'
import { agentId, buildEgressHouse } from './testing/egress-house.ts'
import { startEgressProxy } from './testing/egress-proxy.ts'

async function startSite(answer: RequestListener): Promise<{ readonly server: Server; readonly port: number }> {
  const server = createServer(answer)
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => {
    server.closeAllConnections()
    server.close()
  })
  return { server, port: (server.address() as AddressInfo).port }
}
const connectionsOf = (server: Server) =>
  new Promise<number>((resolve, reject) =>
    server.getConnections((error, count) => (error ? reject(error) : resolve(count))),
  )

test('a page with hundreds of pictures comes through a computer whole, and what it left open ends with the route', async () => {
  const picture = `<svg xmlns="http://www.w3.org/2000/svg" width="7" height="7"><!--${'x'.repeat(5_000)}--></svg>`
  const pictures = Array.from({ length: 300 }, (_, place) => `<img src="http://h${place % 25}.example/${place}">`)
  const { server, port } = await startSite((request, response) => {
    const isPage = request.url === '/'
    response.setHeader('Content-Type', isPage ? 'text/html' : 'image/svg+xml')
    response.end(isPage ? pictures.join('') : picture)
  })
  const { cloud, routes, request } = await buildEgressHouse(port)
  await routes.set(request, true)
  const proxy = await startEgressProxy((host, to) => cloud.browserEgress.connect(agentId, host, to))
  const browser = await chromium.launch({
    executablePath: findChromium(),
    args: [`--proxy-server=socks5://127.0.0.1:${proxy}`],
  })
  onTestFinished(() => browser.close())
  const page = await browser.newPage()
  await page.goto('http://site.example/', { waitUntil: 'commit' })
  const shown = () => page.evaluate(() => [...document.images].filter((image) => image.naturalWidth === 7).length)
  await expect.poll(shown, { timeout: 60_000 }).toBe(300)
  expect(routes.status(request)).toEqual({ enabled: true, connected: true })
  expect(await connectionsOf(server)).toBeGreaterThan(0)
  routes.close()
  await expect.poll(() => connectionsOf(server)).toBe(0)
}, 90_000)

test('every answer arrives to its last byte, and connections beyond the limit wait for their turn', async () => {
  const size = 200_000
  const { port } = await startSite((_, response) => {
    response.setHeader('Connection', 'close')
    response.end(Buffer.alloc(size, 'x'))
  })
  const { routes, request, open } = await buildEgressHouse(port)
  await routes.set(request, true)
  const answers = Array.from({ length: 60 }, async () => {
    const stream = await open()
    stream.write('GET / HTTP/1.1\r\nHost: site.example\r\n\r\n')
    const answer = Buffer.concat(await stream.toArray())
    return answer.length - answer.indexOf('\r\n\r\n') - 4
  })
  expect(new Set(await Promise.all(answers))).toEqual(new Set([size]))

  await expect(open('site.example', 22)).rejects.toThrow('blocked')

  const many = Array.from({ length: 130 }, () => open())
  const [first, second] = await Promise.all(many.slice(0, 128))
  first!.destroy()
  second!.destroy()
  await Promise.all(many)
  expect(routes.status(request)).toEqual({ enabled: true, connected: true })
  expect(await routes.set(request, false)).toMatchObject({ enabled: false })
  expect(routes.status(request)).toBeNull()
}, 60_000)
