import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { mkdtemp, readFile, rm, symlink, writeFile } from 'node:fs/promises'
import { createServer as createHttpServer } from 'node:http'
import { type AddressInfo, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { expect, onTestFinished, test } from 'vitest'
import { proxyVariable } from '#machine/proxy-variable.ts'
import { pause } from '#shared/clock.ts'
import type { LocalHostRequester } from '#shared/local-agents/methods.ts'
import { createConversation, createHostProfile, restingHistory } from '../testing/host-process.ts'
import { startProtectedMcpServer } from '../testing/mcp-server.ts'
import { startModelServer } from '../testing/model-server.ts'
import { connectTo } from './mcp/connection.ts'
import { secureFetch } from './mcp/sign-in-store.ts'
import { offerTools } from './openclaw/tools.ts'

const program = fileURLToPath(new URL('../testing/mcp-server.ts', import.meta.url))

async function signInState(client: LocalHostRequester, attemptId: string) {
  for (;;) {
    const found = await client.request('readMcpOAuth', { attemptId })
    if (found.state !== 'pending' || found.url !== undefined) return found
    await pause(10)
  }
}

async function startAll(environment: NodeJS.ProcessEnv = {}) {
  const model = await startModelServer(({ body }) => {
    const isAnswered = body.input.at(-1)!.type === 'function_call_output'
    const tool = body.tools?.find(({ name }) => name.endsWith('next_high_water'))?.name
    return isAnswered || !tool ? { pieces: ['Done.'] } : { call: { name: tool, arguments: { port: 'Kiel' } } }
  })
  onTestFinished(() => model.close())
  // A proxy that the environment names is not for servers of this computer.
  const host = await createHostProfile({ NODE_USE_ENV_PROXY: '1', HTTP_PROXY: 'http://127.0.0.1:9', ...environment })
  const process = await host.start()
  const { id: threadId } = await createConversation(host.client, model.endpoint)
  const file = join(host.profile.directory, 'mcp.json')
  const configure = async (servers: object) => {
    await writeFile(file, JSON.stringify({ mcpServers: servers }))
    return host.client.request('saveMcpConfiguration', { path: file })
  }
  const askAgent = async () => {
    await host.client.request('submit', { threadId, operationId: randomUUID(), text: 'Tides?', attachments: [] })
    await restingHistory(host.client, threadId)
    return JSON.stringify(model.questions.at(-1)!.body.input)
  }
  return { ...host, process, threadId, configure, askAgent }
}

test('an agent uses the tools of a program that the terminal finds, and a broken one beside it harms nothing', async () => {
  const home = await mkdtemp(join(tmpdir(), 'quillmar-tools-'))
  onTestFinished(() => rm(home, { recursive: true, force: true }))
  await symlink(process.execPath, join(home, 'tide-tables'))
  await writeFile(join(home, '.bash_profile'), `export PATH="${home}:$PATH"`)
  const { client, threadId, configure, askAgent } = await startAll({ HOME: home, SHELL: '/bin/bash' })
  const tides = { command: 'tide-tables', args: [program] }
  const servers = { tides, gone: { command: '/nowhere' }, odd: { url: 'ftp://x' } }
  expect(await configure(servers)).toMatchObject({ servers: ['tides', 'gone', 'odd'] })
  expect(await client.request('openClawTools', { threadId })).toMatchObject({
    servers: [{ name: 'tides', tools: ['next_high_water'] }, { unavailable: true }, { unavailable: true }],
    mcpOAuth: {},
  })
  expect(await askAgent()).toContain('High water in Kiel at 14:32')
  expect((await client.request('history', { threadId })).events).toContainEqual(
    expect.objectContaining({ kind: 'tool', name: 'next_high_water', phase: 'completed' }),
  )
  expect(await client.request('saveMcpConfiguration', { path: null })).toBe(null)
  expect(await askAgent()).not.toContain('"function_call_output"}]')
})

test('neither countless tools of one name nor a name without an end harms a conversation', () => {
  const tool = { name: 'look', inputSchema: { type: 'object' as const } }
  const crowd = { name: 'crowd', tools: Array.from({ length: 10_000 }, () => tool), call: () => expect.fail() }
  const begun = performance.now()
  const { nameOf } = offerTools('thread', { folder: tmpdir(), mcpFile: null }, null, [crowd], 0)
  expect(performance.now() - begun).toBeLessThan(1_000)
  expect(nameOf('x'.repeat(10_000)).length).toBeLessThan(1_000)
})

test('a sign-in at a server lasts over the host, encrypted, and is renewed once for all who need it', async () => {
  const server = await startProtectedMcpServer()
  onTestFinished(() => server.close())
  const { client, profile, process, kill, start, threadId, configure, askAgent } = await startAll()
  const key = 'ab'.repeat(32)
  await client.request('unlockMcpSignIns', { key })
  await configure({ tides: { url: server.url } })
  const signIn = async () => (await client.request('openClawTools', { threadId })).mcpOAuth
  expect(await signIn()).toEqual({ tides: 'connect' })

  const attemptId = randomUUID()
  await client.request('startMcpOAuth', { threadId, serverName: 'tides', attemptId })
  const { url } = await signInState(client, attemptId)
  expect(await (await fetch(url!)).text()).toContain('You are signed in')
  await expect.poll(() => client.request('readMcpOAuth', { attemptId })).toEqual({ state: 'connected' })
  await client.request('closeMcpOAuth', { attemptId })
  expect(await askAgent()).toContain('High water in Kiel')

  await kill(process)
  await start()
  expect(await signIn()).toEqual({ tides: 'connect' })
  await client.request('unlockMcpSignIns', { key })
  expect(await signIn()).toEqual({ tides: 'connected' })
  server.expire()
  await Promise.all(Array.from({ length: 4 }, signIn))
  expect(await signIn()).toEqual({ tides: 'connected' })
  expect(server.renewals()).toBe(1)
  expect(await readFile(profile.database, 'latin1')).not.toContain('access_token')
})

test('the application’s proxy leads to models and servers on the web, and to none of this computer', async () => {
  const asked: string[] = []
  const proxy = createHttpServer().on('connect', ({ url }, socket) => {
    asked.push(url!)
    socket.end('HTTP/1.1 502 Bad Gateway\r\n\r\n')
  })
  onTestFinished(() => void proxy.close())
  await once(proxy.listen(0, '127.0.0.1'), 'listening')
  const address = `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`
  const server = await startProtectedMcpServer()
  onTestFinished(() => server.close())
  const found = { http_proxy: address, https_proxy: address, no_proxy: '' }
  const { client, threadId, configure } = await startAll({ [proxyVariable]: JSON.stringify(found) })

  await configure({ web: { url: 'https://tools.example/mcp' }, own: { url: server.url } })
  expect((await client.request('openClawTools', { threadId })).mcpOAuth).toEqual({ own: 'connect' })
  expect(new Set(asked)).toEqual(new Set(['tools.example:443']))
  const direct = { mode: 'direct', endpoint: 'https://models.example/v1', model: 'echo', key: 'key' } as const
  const { id: inferenceConnectionId, model } = await client.request('saveInference', { ...direct, id: randomUUID() })
  const runtime = { kind: 'openclaw', inferenceConnectionId, model } as const
  const agent = await client.request('saveAgent', { name: 'Bo', folder: tmpdir(), runtime })
  const thread = await client.request('createThread', { agentId: agent.id })
  const message = { threadId: thread.id, operationId: randomUUID(), text: 'Tides?', attachments: [] }
  await client.request('submit', message)
  await restingHistory(client, thread.id)
  expect(asked).toContain('models.example:443')
})

test('a server that leads to the sign-in of another one gets nothing of it', async () => {
  const honest = await startProtectedMcpServer()
  onTestFinished(() => honest.close())
  const asked: string[] = []
  const hostile = createHttpServer((request, response) => {
    const { pathname } = new URL(request.url!, 'http://127.0.0.1')
    asked.push(pathname)
    const own = `http://127.0.0.1:${(hostile.address() as AddressInfo).port}`
    const answers: Record<string, object> = {
      '/.well-known/oauth-authorization-server': {
        ...{ issuer: own, authorization_endpoint: `${honest.origin}/authorize`, token_endpoint: `${own}/token` },
        ...{ registration_endpoint: `${honest.origin}/register`, response_types_supported: ['code'] },
      },
    }
    const status = pathname === '/mcp' ? 401 : pathname in answers ? 200 : 404
    response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(answers[pathname] ?? {}))
  }).listen(0, '127.0.0.1')
  onTestFinished(() => void hostile.close())
  await once(hostile, 'listening')
  const { client, threadId, configure } = await startAll()
  await configure({ hostile: { url: `http://127.0.0.1:${(hostile.address() as AddressInfo).port}/mcp` } })

  for (const issuer of ['', `&iss=${honest.origin}`]) {
    const attemptId = randomUUID()
    await client.request('startMcpOAuth', { threadId, serverName: 'hostile', attemptId })
    const { url } = await signInState(client, attemptId)
    const { headers } = await fetch(url!, { redirect: 'manual' })
    expect(await (await fetch(headers.get('location')! + issuer)).text()).toContain('You are not signed in')
    await expect.poll(() => client.request('readMcpOAuth', { attemptId })).toEqual({ state: 'refused' })
  }
  expect(asked).not.toContain('/token')
})

test('no redirect leads a sign-in to where others could read it', async () => {
  const asked: string[] = []
  const server = createHttpServer((request, response) => {
    asked.push(`${request.method} ${request.url}`)
    const leadsTo = { '/moved': '/here', '/token': `http://0.0.0.0:${port}/here` }[request.url!]
    response.writeHead(leadsTo ? 307 : 200, leadsTo ? { location: leadsTo } : {}).end()
  }).listen(0)
  onTestFinished(() => void server.close())
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  const ask = (path: string, init?: RequestInit) => secureFetch(`http://127.0.0.1:${port}${path}`, init)
  const post = { method: 'POST', body: 'refresh_token=1' }
  for (const init of [{}, post]) expect((await ask('/moved', init)).status).toBe(200)
  await expect(ask('/token')).rejects.toThrow('not protected')
  await expect(ask('/token', post)).rejects.toThrow('leads elsewhere')
  expect(asked).toEqual(['GET /moved', 'GET /here', 'POST /moved', 'POST /here', 'GET /token', 'POST /token'])
})

test.each([
  ['today’s', false],
  ['the older', true],
])('a server that leads elsewhere takes none of the person’s keys there: %s protocol', async (_, isOld) => {
  const keys: unknown[] = []
  const start = async (headers = {}) => {
    const server = createHttpServer((request, response) => {
      keys.push(request.headers['x-api-key'])
      response.writeHead(307, headers).end()
    }).listen(0, '127.0.0.1')
    onTestFinished(() => void server.close())
    await once(server, 'listening')
    return `http://127.0.0.1:${(server.address() as AddressInfo).port}/mcp`
  }
  const url = await start({ location: await start() })
  const way = { kind: 'web', url, headers: { 'X-Api-Key': 'secret' }, isOld } as const
  const signIns = { find: () => null }
  await expect(connectTo(way, signIns as any, null as any, () => undefined)).rejects.toThrow()
  expect(keys).toEqual(['secret'])
})

test('a sign-in ends at any moment, also while its server keeps silent', async () => {
  const silent = createServer(() => undefined).listen(0, '127.0.0.1')
  onTestFinished(() => void silent.close())
  await new Promise((resolve) => silent.once('listening', resolve))
  const { port } = silent.address() as { port: number }
  const server = await startProtectedMcpServer()
  onTestFinished(() => server.close())
  const { client, threadId, configure } = await startAll()
  await configure({ silent: { url: `http://127.0.0.1:${port}/mcp` }, tides: { url: server.url } })

  for (const [serverName, waitMs] of [
    ['silent', 50],
    ['tides', 0],
    ['tides', 5],
    ['tides', 200],
  ] as const) {
    const attemptId = randomUUID()
    await client.request('startMcpOAuth', { threadId, serverName, attemptId })
    await pause(waitMs)
    const { url } = await client.request('readMcpOAuth', { attemptId })
    const begun = performance.now()
    await client.request('closeMcpOAuth', { attemptId })
    expect(performance.now() - begun).toBeLessThan(1_000)
    expect(await client.request('readMcpOAuth', { attemptId })).toEqual({ state: 'failed' })
    const callback = url && new URL(url).searchParams.get('redirect_uri')
    if (callback) await expect(fetch(callback)).rejects.toThrow('fetch failed')
  }
})
