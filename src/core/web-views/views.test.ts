import { execFileSync } from 'node:child_process'
import { createHash, X509Certificate } from 'node:crypto'
import { createServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import type { BrowserPage } from '#bridge/records.ts'
import { type HeadlessWindow, openHeadlessWindow } from '#platform/linux/testing/headless-window.ts'
import { parseArtefactLink } from '#shared/web/artefact-link.ts'
import type { ServiceClient } from '../service/service-client.ts'
import { openSiteAccessSession, parseSiteAccessStart } from '../service/site-access.ts'
import { openArtefactViewer } from './artefact-viewer.ts'
import { clampBrowserBounds } from './bounds.ts'
import { createLocalBrowserBridge } from './local-browser-bridge.ts'
import { type BrowserViews, createBrowserViews } from './views.ts'

const service = 'https://service.example'
const bounds = { x: 300, y: 50, width: 600, height: 500 }
const ids = [1, 2].map((digit) => `00000000-0000-4000-8000-00000000000${digit}`) as [string, string]
const local = {
  localThreadId: 'AAAAAAAA-0000-4000-8000-000000000000',
  localOpening: 'bbbbbbbb-0000-4000-8000-000000000000',
}

let headless: HeadlessWindow
let server: ReturnType<typeof createServer>
let views: BrowserViews
let generation = 1
let reported = new Map<string, BrowserPage>()
const visits: { host: string; path: string; cookie: string }[] = []
/** What the service is asked, and answers. */
let answer: (path: string, body: unknown) => Promise<unknown>

/** Only this certificate is trusted, for whatever name. */
function createCertificate() {
  const command = 'req -x509 -newkey ec -pkeyopt ec_paramgen_curve:prime256v1 -nodes -days 2 -subj /CN=test'
  const pem = execFileSync('openssl', [...command.split(' '), '-keyout', '-'], { stdio: ['ignore', 'pipe', 'ignore'] })
  const { publicKey } = new X509Certificate(pem)
  const spki = createHash('sha256').update(publicKey.export({ type: 'spki', format: 'der' }))
  return { pem, spki: spki.digest('base64') }
}

beforeAll(async () => {
  const { pem, spki } = createCertificate()
  server = createServer({ key: pem, cert: pem }, (request, response) => {
    const { host = '', cookie = '' } = request.headers
    const path = request.url ?? ''
    // The browser has questions of its own.
    if (path !== '/favicon.ico' && host.endsWith('.example')) visits.push({ host, path, cookie })
    if (path === '/private' && !cookie) {
      const start = `${service}/api/v1/qil_site_access/start?host=${host}&return_to=${path}`
      return response.writeHead(302, { location: start }).end()
    }
    response.setHeader('Content-Type', 'text/html')
    response.end(`<title>${host}${path}</title><body>Words of ${host}`)
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  headless = await openHeadlessWindow([
    `--ignore-certificate-errors-spki-list=${spki}`,
    `--host-resolver-rules=MAP * 127.0.0.1:${(server.address() as AddressInfo).port}`,
  ])
  const client = (async ({ path, body }) => ({
    data: await answer(path, body),
    response: new Response(),
  })) as ServiceClient
  const session = { token: 't', userId: 'u', organizationId: 'o', signal: new AbortController().signal }
  const access = { client, credentials: () => session, now: Date.now }
  views = createBrowserViews({
    webViews: headless.webViews,
    windowKeys: [],
    window: () => headless.window,
    identity: () => ({ ...session, generation }),
    linkMenu: () => [],
    changed: ({ id, page }) => void reported.set(id, page),
    siteAccessStart: (address) => parseSiteAccessStart(address, service),
    openSite: (host, { storeCookie: store }) => openSiteAccessSession({ ...access, host, store }),
    openArtefact(address, { storeCookie: store }, stillCurrent) {
      const target = parseArtefactLink(address, service)
      return target && openArtefactViewer({ ...access, target, address, stillCurrent, store })
    },
    now: Date.now,
  })
}, 60_000)
afterEach(() => {
  views.close()
  reported = new Map()
})
afterAll(async () => {
  await headless.close()
  server.close()
})

const eventually = (check: () => unknown) => vi.waitFor(check, 20_000)
const mount = (id: string, url: string, more?: object) => views.mount({ id, generation, url, bounds, ...more })

test('an agent works in the page that the person sees', async () => {
  const [id] = ids
  await mount(id, 'https://one.example/')
  const loaded = await views.agent.settle(id, 20_000)
  expect(loaded).toEqual({
    tab_id: id,
    url: 'https://one.example/',
    title: 'one.example/',
    loading: false,
    visible: true,
  })
  expect(views.agent.tabs()).toEqual([loaded])
  views.agent.navigate(id, 'https://two.example/')
  expect(await views.agent.settle(id, 20_000)).toMatchObject({ title: 'two.example/', loading: false })
  expect(reported.get(id)).toMatchObject({ url: 'https://two.example/' })
  expect(await views.agent.capture(id)).toMatchObject({ format: 'jpeg', width: 600, height: 500 })
  views.agent.command(id, 'back')
  expect(await views.agent.settle(id, 20_000)).toMatchObject({ title: 'one.example/', loading: false })
  expect(() => views.agent.navigate(id, 'file:///etc/passwd')).toThrow('Only HTTP and HTTPS pages can be opened')
  views.agent.closeTab(id)
  expect(() => views.resize({ id, generation, bounds })).toThrow('Browser is closed')
}, 60_000)

test('the agent of a Local conversation reads the page that is shown for it, and no other', async () => {
  const [id, other] = ids
  await mount(id, 'https://one.example/', local)
  await eventually(() => expect(reported.get(id)).toMatchObject({ loading: false, title: 'one.example/' }))
  expect(views.agent.tabs()).toEqual([])
  const read = () => views.localAction(local.localThreadId, local.localOpening, { action: 'read' })
  expect(await read()).toEqual({ url: 'https://one.example/', title: 'one.example/', text: 'Words of one.example' })
  const late = read()
  views.navigate({ id, generation, url: 'https://two.example/' })
  await expect(late).rejects.toThrow('The page changed. Read it again.')
  await expect(read()).rejects.toThrow('The page is loading. Read it again when it finishes.')
  await mount(other, 'https://one.example/')
  expect(views.localOpening(local.localThreadId)).toBeNull()
  await expect(read()).rejects.toThrow('Open a page in this Local conversation’s browser first')
}, 60_000)

test('a published page opens in its viewer and keeps its own address', async () => {
  const [id] = ids
  const link = `${service}/tern/artefacts/fees?version=2#north`
  const asked = Promise.withResolvers<void>()
  const given = Promise.withResolvers<unknown>()
  answer = (path, body) => {
    asked.resolve()
    expect([path, body]).toEqual(['/artefacts/{reference}/view_tokens', { organization_slug: 'tern', version: 2 }])
    return given.promise
  }
  void mount(id, link)
  await asked.promise
  expect(reported.get(id)).toMatchObject({ url: link, loading: true })
  given.resolve({ viewer_url: 'https://viewer.example/p?tav_view_token=secret', expires_in: 60 })
  await eventually(() => expect(reported.get(id)).toMatchObject({ loading: false, title: 'viewer.example/p' }))
  expect(reported.get(id)).toMatchObject({ url: link })
  expect(visits.at(-1)).toEqual({ host: 'viewer.example', path: '/p', cookie: '__Host-tav_artefact_viewer=secret' })

  answer = () => new Promise(() => undefined)
  views.command({ id, generation, command: 'reload' })
  expect(reported.get(id)).toMatchObject({ loading: true })
  views.command({ id, generation, command: 'stop' })
  await eventually(() => expect(reported.get(id)).toMatchObject({ loading: false }))
}, 60_000)

test('a site that an agent has published lets the person in, and is asked only once', async () => {
  const [id] = ids
  const hosts: unknown[] = []
  answer = async (_, body) => {
    hosts.push(body)
    return { cookie_name: 'access', session_token: 's', max_age: 600 }
  }
  await mount(id, 'https://site.example/private')
  expect(await views.agent.settle(id, 20_000)).toMatchObject({ title: 'site.example/private', loading: false })
  expect(visits.at(-1)).toEqual({ host: 'site.example', path: '/private', cookie: 'access=s' })
  expect(hosts).toEqual([{ host: 'site.example' }])

  answer = async (_, body) => void hosts.push(body)
  for (let visit = 0; visit < 2; visit++) {
    views.navigate({ id, generation, url: 'https://closed.example/private' })
    expect(await views.agent.settle(id, 20_000)).toMatchObject({ title: /^service.example/ })
  }
  expect(hosts.slice(1)).toEqual([{ host: 'closed.example' }])
}, 60_000)

test('calls of an earlier sign-in and broken ones are refused', async () => {
  const [id] = ids
  const changed = 'Browser session changed. Reopen the browser.'
  await expect(mount(ids[0].replace('8', 'A'), 'https://one.example/')).rejects.toThrow(changed)
  await expect(mount(id, 'mailto:a@one.example')).rejects.toThrow('Invalid browser URL')
  await expect(mount(id, 'https://one.example/', { localThreadId: 'x' })).rejects.toThrow(
    'Invalid Local browser conversation',
  )
  await mount(id, 'https://one.example/')
  expect(() => views.command({ id, generation, command: 'print' })).toThrow('Unknown browser command')
  generation++
  expect(() => views.navigate({ id, generation: generation - 1, url: 'https://one.example/' })).toThrow(changed)
  expect(() => views.navigate({ id, generation, url: 'https://one.example/' })).toThrow('Browser is closed')
  expect(views.agent.tabs()).toEqual([])
}, 60_000)

test('bounds stay within the window', () => {
  const content = { width: 1200, height: 800 }
  const clamped = clampBrowserBounds({ x: -10, y: 5.6, width: 5000, height: 300 }, content)
  expect(clamped).toEqual({ x: 0, y: 6, width: 1200, height: 300 })
  expect(() => clampBrowserBounds({ x: 0, y: 0, width: NaN, height: 1 }, content)).toThrow('Invalid browser bounds')
})

test.for([
  ['host=Site.Example.com&return_to=/a?b', { host: 'site.example.com', url: 'https://site.example.com/a?b' }],
  ['host=site.example&return_to=//evil.example', { host: 'site.example', url: 'https://site.example/' }],
  ['host=site.example&return_to=/a%09b', { host: 'site.example', url: 'https://site.example/' }],
  ['host=127.0.0.1', null],
  ['host=localhost', null],
] as const)('the sign-in to a site with %s', ([query, start]) => {
  expect(parseSiteAccessStart(`${service}/api/v1/qil_site_access/start?${query}`, service)).toEqual(start)
})

test('an agent waits until the page has taken its request, but not for ever', async () => {
  const sent: string[] = []
  let hasWindow = true
  const bridge = createLocalBrowserBridge({
    open: ({ id }) => sent.push(id) > 0 && hasWindow,
    closeTab: () => undefined,
    reveal: async () => undefined,
    timeoutMs: 50,
  })
  const request = { tabId: ids[0], url: 'https://one.example/', agentId: 'a', agentName: 'A', conversationId: 'main' }
  const first = bridge.show(request)
  await eventually(() => expect(sent).toHaveLength(1))
  bridge.shown(sent[0])
  await first
  await bridge.show(request)
  hasWindow = false
  await bridge.show(request)
  expect(sent).toHaveLength(3)
})
