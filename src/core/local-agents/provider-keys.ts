import { randomUUID } from 'node:crypto'
import { readdir, rename, rm } from 'node:fs/promises'
import { validateHeaderValue } from 'node:http'
import { isIP } from 'node:net'
import { join } from 'node:path'
import { LocalHostError } from '#machine/local-agents/client.ts'
import { createPrivateFile, ensurePrivateFolder, isMissing, readPrivateFile } from '#machine/private-files.ts'
import { hasAtMostBytes, isBlank, isIdText, isObject } from '#shared/checks.ts'
import type { LocalHostAnswer, LocalHostRequester, NewInference } from '#shared/local-agents/methods.ts'
import type { InferenceConnection } from '#shared/local-agents/records.ts'
import { ignoreFailure } from '../ignore-failure.ts'
import type { ProtectedStorage } from '../setup/protected-storage.ts'
import { SpokenFailure } from '../spoken-failure.ts'

const idPattern = /^[0-9a-f]{8}-(?:[0-9a-f]{4}-){3}[0-9a-f]{12}$/i
const longestKey = 4096

export function validateProviderKey(key: unknown): string {
  if (typeof key !== 'string' || isBlank(key) || !hasAtMostBytes(key, longestKey)) {
    throw new Error('Enter a provider key')
  }
  try {
    validateHeaderValue('authorization', `Bearer ${key}`)
  } catch {
    // Its own words might repeat the key.
    throw new Error('Enter a valid provider key')
  }
  return key
}

/** A key travels there, so it must be a provider with a name and a certificate. */
export function validateInferenceEndpoint(endpoint: string): void {
  const url = URL.parse(endpoint)
  if (!url) throw new Error('Enter a valid inference endpoint')
  if (url.username || url.password || url.search || url.hash) {
    throw new Error('Enter the endpoint and credential separately')
  }
  const isAddress = isIP(url.hostname.replace(/^\[|\]$/g, '')) !== 0
  if (url.protocol !== 'https:' || isAddress) throw new Error('Use an HTTPS provider endpoint')
}

function checkDirectInference({ model, endpoint, vision }: NewInference): void {
  if (vision !== undefined && typeof vision !== 'boolean') throw new Error('Invalid model image setting')
  if (!isIdText(model, 256)) throw new Error('Enter a model identifier')
  if (typeof endpoint !== 'string' || !hasAtMostBytes(endpoint, 4096)) {
    throw new Error('Enter a valid inference endpoint')
  }
  validateInferenceEndpoint(endpoint)
}

/**
 * The provider keys of one host, encrypted in files. The host holds them in memory only and gets them again after each
 * start. What the page sends is checked here.
 */
export interface ProviderKeyStore {
  save(host: LocalHostRequester, input: unknown): Promise<InferenceConnection>
  replace(host: LocalHostRequester, input: unknown): Promise<null>
  remove(host: LocalHostRequester, input: unknown): Promise<LocalHostAnswer<'removeInference'>>
  /** For a host that has just started. */
  restore(host: LocalHostRequester): Promise<void>
  /** For one that runs without the application, which may be about to remove a connection. */
  restoreInBackground(host: LocalHostRequester): Promise<void>
}

export function createProviderKeyStore(folder: string, protection: ProtectedStorage): ProviderKeyStore {
  const changing = new Map<string, Promise<unknown>>()
  const unsafe = 'Unsafe provider key storage'

  function filesOf(id: unknown) {
    if (typeof id !== 'string' || !idPattern.test(id)) throw new Error('Invalid inference connection')
    const key = join(folder, `${id}.key`)
    return { id, key, replacement: `${key}.replace`, removal: `${key}.remove` }
  }

  async function encrypt(key: string): Promise<Uint8Array> {
    if (!(await protection.isAvailable())) {
      throw new Error('Unlock your system credential store to save a provider key')
    }
    return protection.encrypt(key)
  }

  async function readKey(file: string): Promise<string | null> {
    try {
      const data = await readPrivateFile(file, { maxBytes: 64 * 1024, unsafe })
      return validateProviderKey(await protection.decrypt(data))
    } catch {
      // Lost with the system's secret store: the connection asks for a new one when it is used.
      return null
    }
  }

  async function write(file: string, content: Uint8Array | string): Promise<boolean> {
    await ensurePrivateFolder(folder, unsafe)
    return createPrivateFile(file, content)
  }

  /** One change of a connection at a time. */
  async function change<T>(input: unknown, step: (files: ReturnType<typeof filesOf>) => Promise<T>): Promise<T> {
    const files = filesOf(isObject(input) ? input.id : null)
    if (changing.has(files.id)) throw new Error('This inference connection is already changing')
    const running = step(files)
    changing.set(files.id, running)
    try {
      return await running
    } finally {
      changing.delete(files.id)
    }
  }

  const settled = (id: string) => changing.get(id)?.catch(() => undefined)
  const has = async (file: string) =>
    readPrivateFile(file, { maxBytes: 64 * 1024, unsafe }).then(
      () => true,
      (error) => !isMissing(error),
    )

  async function finishOldChanges(connections: readonly InferenceConnection[]): Promise<void> {
    const names = await readdir(folder).catch(() => [])
    for (const name of names) {
      const [, id, kind] = /^(.+)\.key\.(replace|remove)$/.exec(name) ?? []
      if (!id || !idPattern.test(id)) continue
      const files = filesOf(id)
      await settled(id)
      if (kind === 'replace') ignoreFailure(rm(files.replacement, { force: true }))
      else if (!connections.some((connection) => connection.id === id)) {
        await Promise.allSettled([files.key, files.removal].map((file) => rm(file, { force: true })))
      }
    }
  }

  return {
    async save(host, input) {
      const wanted = (isObject(input) ? input : {}) as unknown as NewInference
      if (wanted.mode !== 'direct') return host.request('saveInference', wanted)
      checkDirectInference(wanted)
      const secret = await encrypt(validateProviderKey(wanted.key))
      const files = filesOf(randomUUID())
      await write(files.key, secret)
      try {
        return await host.request('saveInference', { ...wanted, id: files.id })
      } catch (error) {
        // Refused, so nothing will ever use it. After a lost answer the connection may stand.
        if (error instanceof LocalHostError) await rm(files.key, { force: true })
        throw error
      }
    },
    replace: (host, input) =>
      change(input, async ({ id, key: file, replacement }) => {
        const connections = await host.request('inference')
        if (!connections.some((connection) => connection.id === id && connection.mode === 'direct')) {
          throw new Error('Direct inference connection is unavailable')
        }
        const key = validateProviderKey((input as { key?: unknown }).key)
        const secret = await encrypt(key)
        await rm(replacement, { force: true })
        await write(replacement, secret)
        await rename(replacement, file)
        try {
          return await host.request('unlockInference', { id, key })
        } catch (cause) {
          const { code } = cause as NodeJS.ErrnoException
          const failure = new SpokenFailure('The new key was saved. Reopen Desktop to reconnect.', 'refused', { cause })
          throw Object.assign(failure, code !== undefined && { code })
        }
      }),
    remove: (host, input) =>
      change(input, async ({ id, key, removal }) => {
        if (await has(key)) await write(removal, '')
        const answer = await host.request('removeInference', { id })
        try {
          await rm(key, { force: true })
          await rm(removal, { force: true })
        } catch (cause) {
          throw new Error('The connection was disconnected, but its saved key could not be removed. Try again.', {
            cause,
          })
        }
        return answer
      }),
    async restore(host) {
      const connections = await host.request('inference')
      await finishOldChanges(connections)
      for (const { id, mode } of connections) {
        if (mode !== 'direct') continue
        await settled(id)
        const key = await readKey(filesOf(id).key)
        if (key !== null) await host.request('unlockInference', { id, key })
      }
    },
    async restoreInBackground(host) {
      for (const { id, mode } of await host.request('inference')) {
        if (mode !== 'direct') continue
        const files = filesOf(id)
        if (await has(files.removal)) continue
        const key = await readKey(files.key)
        if (key !== null) await host.request('restoreInference', { id, key })
      }
    },
  }
}
