import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Worker } from 'node:worker_threads'
import { type CacheAnswer, type CacheRequest, readCacheRows } from '#shared/cache-protocol.ts'
import { createApiClient } from '../../api/api-client.ts'
import { createCacheBridgePersistence } from '../persistence.ts'
import { createWorkspaceCache } from '../workspace-cache.ts'

const base = '/api/v1/organizations/org_1'

/** What the service answers to "METHOD /path", without the organization's part. Nothing set: no network. */
type Routes = Record<string, (query: URLSearchParams, body: unknown) => unknown>

export class Refusal {
  readonly status: number
  constructor(status: number) {
    this.status = status
  }
}

export function createScriptedService(routes: Routes) {
  const log: string[] = []
  const api = createApiClient({
    async request({ method, path, body }) {
      const url = new URL(path, 'https://service.test')
      const route = `${method} ${url.pathname.replace(base, '')}`
      log.push(route)
      const answer = await (routes[route] ?? (() => Promise.reject(new Error(`No network for ${route}`))))(
        url.searchParams,
        body && JSON.parse(body),
      )
      const isRefused = answer instanceof Refusal
      const content = answer instanceof Blob ? await answer.bytes() : new TextEncoder().encode(JSON.stringify(answer))
      return {
        status: isRefused ? answer.status : 200,
        headers: { 'Content-Type': answer instanceof Blob ? answer.type : 'application/json' },
        body: content,
      }
    },
  })
  return { api, log, routes }
}

/** A cache file with its own worker thread, as the core opens it. */
export async function openCacheFile(path: string) {
  const worker = new Worker(new URL('../../../../cache-worker/main.ts', import.meta.url), { workerData: path })
  const waiting = new Map<number, (answer: CacheAnswer) => void>()
  let lastId = 0
  worker.on('message', ({ id, value }: { id: number; value: CacheAnswer }) => waiting.get(id)?.(value))

  const file = {
    /** Asked before each request; a thrown error is the bridge's. */
    before: async (_request: CacheRequest): Promise<void> => undefined,
    async cacheRequest(_scopeKey: string, request: CacheRequest): Promise<CacheAnswer> {
      await file.before(request)
      const id = ++lastId
      const { promise, resolve } = Promise.withResolvers<CacheAnswer>()
      waiting.set(id, resolve)
      // The bridge carries text.
      worker.postMessage({ id, request: JSON.parse(JSON.stringify(request)) })
      return promise
    },
    async rows(collection: string): Promise<readonly { readonly id: string }[]> {
      const answer = await file.cacheRequest('', { kind: 'load', collection, version: 1, mode: 'sync-absent' })
      if (!answer.ok) throw new Error(answer.error.message)
      return readCacheRows(answer.rows)
    },
    async close(): Promise<void> {
      const exited = new Promise((resolve) => worker.once('exit', resolve))
      worker.postMessage({ id: 0, request: null })
      await exited
    },
  }
  return file
}

/** Workspaces that are opened one after another on the same file. Unless the routes say otherwise, there are no agents. */
export async function createScriptedWorkspace(routes: Routes) {
  const folder = await mkdtemp(join(tmpdir(), 'workspace-cache-'))
  const service = createScriptedService({
    'GET /agents/page/roster': () => ({ agents: [], pagination: {} }),
    ...routes,
  })
  let file = await openCacheFile(join(folder, 'cache.sqlite'))
  const open = () =>
    createWorkspaceCache({
      api: service.api,
      organizationId: 'org_1',
      persistence: createCacheBridgePersistence(file, 'scope'),
    })
  let cache = open()
  return {
    ...service,
    get cache() {
      return cache
    },
    get file() {
      return file
    },
    /** Leaves the workspace and opens it again, as after a start of the application. */
    async restart() {
      await cache.dispose()
      await file.close()
      file = await openCacheFile(join(folder, 'cache.sqlite'))
      cache = open()
      return cache
    },
    async [Symbol.asyncDispose]() {
      await cache.dispose()
      await file.close()
      await rm(folder, { recursive: true, force: true, maxRetries: 5 })
    },
  }
}
