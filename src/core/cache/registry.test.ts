import { readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { cacheScopeKey } from '#shared/keys.ts'
import { createSignInHolder } from '../service/credentials.ts'
import { makeTemporaryFolder } from '../testing/temporary-folder.ts'
import { cacheDatabaseName, createCacheRegistry } from './registry.ts'

const workerScript = () => new URL('../testing/echo-cache-worker.ts', import.meta.url)
const origin = 'https://service.example'

async function setUp() {
  const directory = join(await makeTemporaryFolder(), 'cache')
  const session = createSignInHolder()
  session.replace({ token: 'one', userId: 'user', organizationId: 'org_a' })
  const registry = createCacheRegistry({ directory, origin, credentials: session.read, workerScript })
  onTestFinished(() => registry.close())
  return { directory, session, registry, scope: cacheScopeKey('user', 'org_a') }
}

const threadOf = (answer: unknown) => (answer as { threadId: number }).threadId

test('one worker serves a scope, on a file that only its owner may read', async () => {
  const { registry, scope, directory } = await setUp()
  const [first, second] = await Promise.all([registry.request(scope, 'a'), registry.request(scope, { b: 1 })])
  expect(first).toMatchObject({ request: 'a' })
  expect(second).toMatchObject({ request: { b: 1 } })
  expect(threadOf(first)).toBe(threadOf(second))

  expect(await readdir(directory)).toEqual([cacheDatabaseName(origin, scope)])
  expect((await stat(join(directory, cacheDatabaseName(origin, scope)))).mode & 0o777).toBe(0o600)
  expect((await stat(directory)).mode & 0o777).toBe(0o700)
  expect(cacheDatabaseName('https://other.example', scope)).not.toBe(cacheDatabaseName(origin, scope))
})

test('a worker that dies fails what waits for it, and the next request starts another', async () => {
  const { registry, scope } = await setUp()
  const before = threadOf(await registry.request(scope, 'a'))
  const lost = await Promise.allSettled(['hang', 'hang', 'die'].map((request) => registry.request(scope, request)))
  const exited = { status: 'rejected', reason: new Error('Local cache worker exited (7)') }
  expect(lost).toEqual([exited, exited, exited])
  expect(threadOf(await registry.request(scope, 'a'))).not.toBe(before)
  await expect(registry.request(scope, 'fail')).rejects.toThrow('No such row')
})

test('only the current session reaches its cache', async () => {
  const { registry, scope, session } = await setUp()
  await expect(registry.request(cacheScopeKey('user', 'org_b'), 'a')).rejects.toThrow(
    'This cache is not available to the current session',
  )
  const late = registry.request(scope, 'a')
  session.replace({ token: 'two', userId: 'user', organizationId: 'org_a' })
  await expect(late).rejects.toThrow('The session changed')
  session.replace(null)
  await expect(registry.request(scope, 'a')).rejects.toThrow('This cache is not available to the current session')
})

test('closing waits for what is in flight', async () => {
  const { registry, scope } = await setUp()
  const answer = registry.request(scope, 'a')
  const closing = registry.close()
  await expect(registry.request(scope, 'b')).rejects.toThrow('Local cache is closing')
  await expect(answer).resolves.toMatchObject({ request: 'a' })
  await closing
})

test('a thread that hangs holds up neither the end nor the next start', async () => {
  const { registry, scope } = await setUp()
  const lost = expect(registry.request(scope, 'loop')).rejects.toThrow('Local cache worker exited')
  await registry.close()
  await lost
})
