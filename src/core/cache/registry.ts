import { createHash } from 'node:crypto'
import { mkdir, open } from 'node:fs/promises'
import { join } from 'node:path'
import { getSystemErrorMessage } from 'node:util'
import { pause } from '#shared/clock.ts'
import { cacheScopeKey } from '#shared/keys.ts'
import type { ReadCredentials, SignIn } from '../service/credentials.ts'
import { closingLimitMs, createCacheWorkerHost, type CacheWorkerHost } from './worker-host.ts'

interface CacheRegistryCollaborators {
  readonly directory: string
  readonly origin: string
  readonly credentials: ReadCredentials
  workerScript(): URL
}

export interface CacheRegistry {
  request(scopeKey: string, request: unknown): Promise<unknown>
  close(): Promise<void>
}

export function cacheDatabaseName(origin: string, scopeKey: string): string {
  return `${createHash('sha256')
    .update(JSON.stringify([origin, scopeKey]))
    .digest('hex')}.sqlite`
}

/** The cache files of this machine, one for each user and organization, each served by a thread of its own. */
export function createCacheRegistry(collaborators: CacheRegistryCollaborators): CacheRegistry {
  const { directory, origin, credentials, workerScript } = collaborators
  const workers = new Map<string, Promise<CacheWorkerHost>>()
  const inFlight = new Set<Promise<unknown>>()
  let closing: Promise<void> | null = null

  async function prepareFile(path: string): Promise<void> {
    try {
      await mkdir(directory, { recursive: true, mode: 0o700 })
      await using file = await open(path, 'a', 0o600)
      await file.chmod(0o600)
    } catch (error) {
      // The person reads it, such as that the disk is read-only.
      const reason = getSystemErrorMessage((error as { errno: number }).errno)
      throw new Error(`The local cache cannot be used: ${reason}.`, { cause: error })
    }
  }

  async function start(scopeKey: string): Promise<CacheWorkerHost> {
    const path = join(directory, cacheDatabaseName(origin, scopeKey))
    await prepareFile(path)
    return createCacheWorkerHost(workerScript(), path)
  }

  function workerFor(scopeKey: string): Promise<CacheWorkerHost> {
    const known = workers.get(scopeKey)
    if (known) return known
    const starting = start(scopeKey)
    workers.set(scopeKey, starting)
    const forget = () => {
      if (workers.get(scopeKey) === starting) workers.delete(scopeKey)
    }
    starting.then((worker) => worker.exited.then(forget)).catch(forget)
    return starting
  }

  async function forward(scopeKey: string, { signal }: SignIn, request: unknown): Promise<unknown> {
    const worker = await workerFor(scopeKey)
    signal.throwIfAborted()
    const value = await worker.invoke(request)
    signal.throwIfAborted()
    return value
  }

  async function closeAll(): Promise<void> {
    await Promise.race([Promise.allSettled(inFlight), pause(closingLimitMs)])
    await Promise.allSettled([...workers.values()].map(async (starting) => (await starting).close()))
    workers.clear()
  }

  return {
    async request(scopeKey, request) {
      if (closing) throw new Error('Local cache is closing')
      const session = credentials()
      if (!session?.organizationId || scopeKey !== cacheScopeKey(session.userId, session.organizationId)) {
        throw new Error('This cache is not available to the current session')
      }
      const answer = forward(scopeKey, session, request)
      inFlight.add(answer)
      try {
        return await answer
      } finally {
        inFlight.delete(answer)
      }
    },
    close: () => (closing ??= closeAll()),
  }
}
