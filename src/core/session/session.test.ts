import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { describe, expect, test } from 'vitest'
import type { SessionStatus } from '#bridge/records.ts'
import { channelIdentityFor } from '#shared/channel-identity.ts'
import { pause } from '#shared/clock.ts'
import { createHttpClient } from '../service/http-client.ts'
import { createServiceClient } from '../service/service-client.ts'
import { readRequestBody, startHttpServer } from '../testing/http-server.ts'
import { makeTemporaryFolder } from '../testing/temporary-folder.ts'
import { createSessionController, signInErrorMessages } from './controller.ts'
import { checkSignInDestination, createSignInApi, type SignInApi } from './sign-in-api.ts'
import { createStoredSession, type SessionStorage } from './stored-session.ts'

const origin = 'https://service.example'
const approved = { token: 'secret-token', userId: 'user', organizationId: 'org_a' }
const signedIn = { state: 'signed_in', userId: 'user', organizationId: 'org_a' }

const reversed = (data: Uint8Array) => Uint8Array.from(data, (byte) => byte ^ 0xff)
const protection = {
  isAvailable: async () => true,
  encrypt: async (text: string) => reversed(Buffer.from(text)),
  decrypt: async (data: Uint8Array) => Buffer.from(reversed(data)).toString(),
}

type Wait = 'beforeChange' | 'beforeClear' | 'clear' | 'start' | 'openBrowser' | 'exchange' | 'delay' | 'write'

/** A session over a real file; `reach` names every wait as the flow comes to it. */
async function setUp(reach: (wait: Wait) => void | Promise<void> = () => undefined) {
  const folder = await makeTemporaryFolder()
  const stored = createStoredSession({ file: join(folder, 'data', 'session.bin'), origin, protection })
  const storage: SessionStorage = {
    read: stored.read,
    async write(credentials) {
      await reach('write')
      await stored.write(credentials)
    },
    async clear() {
      await reach('clear')
      await stored.clear()
    },
  }
  let isPolled = false
  const api: SignInApi = {
    async start() {
      isPolled = false
      await reach('start')
      return {
        loginId: 'login',
        pollingToken: 'polling',
        verificationUrl: `${origin}/auth/cli`,
        validMs: 60_000,
        pollSeconds: 0,
      }
    },
    async exchange() {
      await reach('exchange')
      const answer = isPolled ? approved : null
      isPolled = true
      return answer
    },
  }
  const history: SessionStatus[] = []
  const waited: number[] = []
  const session = createSessionController({
    storage,
    api,
    openBrowser: async () => reach('openBrowser'),
    async delay(ms, signal) {
      waited.push(ms)
      await reach('delay')
      signal.throwIfAborted()
    },
    now: () => performance.now(),
    changed: (status) => history.push(status),
    beforeChange: () => reach('beforeChange'),
    beforeClear: () => reach('beforeClear'),
  })
  return { folder, stored, session, history, waited }
}

test('signs in, keeps only ciphertext, and is signed in again after a restart', async () => {
  const { session, folder, stored, history, waited } = await setUp()
  await session.signIn()
  expect(history).toEqual([{ state: 'signing_in' }, signedIn])
  expect(waited).toEqual([1000])
  expect(await readdir(join(folder, 'data'))).toEqual(['session.bin'])
  expect(await readFile(join(folder, 'data', 'session.bin'), 'latin1')).not.toContain('secret-token')
  expect(await stored.read()).toEqual(approved)
  await session.restore()
  expect(session.getStatus()).toEqual(signedIn)

  const elsewhere = createStoredSession({
    file: join(folder, 'data', 'session.bin'),
    origin: 'https://other.example',
    protection,
  })
  expect(await elsewhere.read()).toBeNull()
})

describe('a sign-out overtakes the sign-in', () => {
  const waits: Wait[] = ['beforeChange', 'beforeClear', 'clear', 'start', 'openBrowser', 'exchange', 'delay', 'write']
  test.each(waits)('while it waits at %s', async (where) => {
    const reached = Promise.withResolvers<void>()
    const release = Promise.withResolvers<void>()
    let isArmed = false
    const { session, stored, history } = await setUp(async (wait) => {
      if (!isArmed || wait !== where) return
      isArmed = false
      reached.resolve()
      await release.promise
    })
    await session.signIn()
    isArmed = true
    const flow = session.signIn()
    await reached.promise
    const leaving = session.signOut()
    expect(session.signOut()).toBe(leaving)
    await pause(5)
    release.resolve()
    await Promise.all([leaving, flow])
    expect(session.getStatus()).toEqual({ state: 'signed_out' })
    expect(session.getCredentials()).toBeNull()
    expect(await stored.read()).toBeNull()
    expect(history.some((status) => status.state === 'error')).toBe(false)
  })
})

test('a refused sign-out leaves a running sign-in alone', async () => {
  let isRefused = false
  const gate = Promise.withResolvers<void>()
  const reached = Promise.withResolvers<void>()
  const { session } = await setUp((wait) => {
    if (wait === 'beforeChange' && isRefused) throw new Error('Wait for the desktop update')
    if (wait !== 'openBrowser') return
    reached.resolve()
    return gate.promise
  })
  const flow = session.signIn()
  await reached.promise
  isRefused = true
  await expect(session.signOut()).rejects.toThrow('Wait for the desktop update')
  expect(session.getStatus()).toEqual({ state: 'signing_in' })
  await session.signIn()
  gate.resolve()
  await flow
  expect(session.getStatus()).toEqual(signedIn)
})

test('a sign-out clears up first, and leaves the person signed in when that fails', async () => {
  const reached: Wait[] = []
  let isFailing = false
  const { session, stored } = await setUp((wait) => {
    reached.push(wait)
    if (wait === 'beforeClear' && isFailing) throw new Error('The computer is still connected')
  })
  await session.signIn()
  isFailing = true
  await expect(session.signOut()).rejects.toThrow('The computer is still connected')
  expect(session.getStatus()).toEqual(signedIn)
  expect(await stored.read()).toEqual(approved)
  isFailing = false
  reached.length = 0
  await session.signOut()
  expect(reached).toEqual(['beforeChange', 'beforeClear', 'clear'])
})

test('a sign-in that waits for the browser can be given up, whatever clearing up again would bring', async () => {
  let isWaiting = false
  const reached = Promise.withResolvers<void>()
  const { session } = await setUp((wait) => {
    if (wait === 'beforeClear' && isWaiting) throw new Error('The computer is still connected')
    if (wait !== 'openBrowser') return
    isWaiting = true
    reached.resolve()
  })
  const flow = session.signIn()
  await reached.promise
  await session.signOut()
  await flow
  expect(session.getStatus()).toEqual({ state: 'signed_out' })
})

test.each([
  ['beforeChange', 'preparation'],
  ['clear', 'preparation'],
  ['start', 'connection'],
  ['openBrowser', 'browser'],
  ['exchange', 'approval'],
  ['write', 'storage'],
] as const)('a failure at %s ends the flow at step %s', async (where, step) => {
  const { session, stored } = await setUp((wait) => {
    if (wait === where) throw new Error('internal')
  })
  await session.signIn()
  expect(session.getStatus()).toEqual({ state: 'error', step, message: signInErrorMessages[step] })
  expect(await stored.read()).toBeNull()
})

test('a record that cannot be opened says so, and outlives new sign-ins that fail or are given up', async () => {
  let isReachable = true
  let browserOpened = () => {}
  const { session } = await setUp((wait) => {
    if (wait === 'start' && !isReachable) throw new Error('internal')
    if (wait === 'openBrowser') browserOpened()
  })
  await session.signIn()
  const { isAvailable } = protection
  protection.isAvailable = async () => false
  await session.restore()
  expect(session.getStatus()).toEqual({
    state: 'error',
    message: 'Saved sign-in could not be opened. Sign in again.',
  })
  isReachable = false
  await session.signIn()
  isReachable = true
  const opened = new Promise<void>((resolve) => (browserOpened = resolve))
  const flow = session.signIn()
  await opened
  await session.signOut()
  await flow
  protection.isAvailable = isAvailable
  await session.restore()
  expect(session.getStatus()).toEqual(signedIn)
  await session.signOut()
  await session.restore()
  expect(session.getStatus()).toEqual({ state: 'signed_out' })
})

test('speaks to the service as the desktop client', async () => {
  const seen: unknown[] = []
  let answer: unknown = null
  // The clock of this computer is years ahead.
  const serviceTime = Date.UTC(2001, 0)
  const service = await startHttpServer(async (request, response) => {
    seen.push([request.method, request.url, request.headers.authorization, JSON.parse(await readRequestBody(request))])
    response.setHeader('Date', new Date(serviceTime).toUTCString())
    response.end(JSON.stringify(answer))
  })
  const api = createSignInApi(createServiceClient(service, createHttpClient().fetch), channelIdentityFor('dev'))
  const { signal } = new AbortController()
  await expect(api.start(signal, 'signup')).rejects.toThrow('Sign-in unavailable')
  const expires_at = new Date(serviceTime + 600_000).toISOString()
  answer = { login_id: 'l', polling_token: 'p', verification_url: 'v', expires_at, poll_interval_seconds: 4 }
  const started = await api.start(signal, 'signup')
  expect(started).toMatchObject({ loginId: 'l', verificationUrl: 'v', validMs: 600_000, pollSeconds: 4 })
  answer = { status: 'pending' }
  expect(await api.exchange(started, signal)).toBeNull()
  answer = { status: 'complete', api_token: 't', user: { id: 'u' } }
  expect(await api.exchange(started, signal)).toEqual({ token: 't', userId: 'u', organizationId: null })
  answer = { status: 'complete', api_token: 't' }
  await expect(api.exchange(started, signal)).rejects.toThrow('Sign-in unavailable')
  const begin = { name: 'Quillmar Dev', client_kind: 'desktop', intent: 'signup' }
  expect(seen.slice(1, 3)).toEqual([
    ['POST', '/api/v1/auth/cli/start', undefined, begin],
    ['POST', '/api/v1/auth/cli/exchange', undefined, { login_id: 'l', polling_token: 'p' }],
  ])
})

test('an answer that comes after the sign-out tells nothing', async () => {
  const { session } = await setUp()
  await session.signIn()
  const client = createServiceClient(origin, () => session.signOut().then(() => Response.json('secret')))
  const late = await client({ method: 'GET', path: '/agents', session: session.getCredentials()! })
  expect(late).toMatchObject({ error: null, response: { status: 401 } })
})

test.each([
  [`${origin}/auth/cli?code=1`, null],
  [`${origin}/auth/cli/`, 'Unexpected sign-in destination'],
  ['https://other.example/auth/cli', 'Unexpected sign-in destination'],
  ['https://someone@service.example/auth/cli', 'Unsupported browser URL'],
])('approval page %s', (address, refusal) => {
  if (refusal) expect(() => checkSignInDestination(address, origin)).toThrow(refusal)
  else expect(checkSignInDestination(address, origin)).toBe(address)
})
