import type { ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { lstat } from 'node:fs/promises'
import { join } from 'node:path'
import { createLocalHostClient, isHostUnreachable } from '#machine/local-agents/client.ts'
import { resolveLocalProfile } from '#machine/local-agents/profile.ts'
import { endLockHolder } from '#machine/lock-holder.ts'
import { pause } from '#shared/clock.ts'
import type { LocalHostHello, LocalHostRequester } from '#shared/local-agents/methods.ts'
import { ignoreFailure } from '../../ignore-failure.ts'
import type { MacComputerControl } from '../../mac-computer/control.ts'
import type { ShippedRuntime } from '../../runtime-archive/pin.ts'
import type { FindProxy } from '../../service/proxies.ts'
import { SpokenFailure } from '../../spoken-failure.ts'
import type { ProviderKeyStore } from '../provider-keys.ts'
import { isTimeout, mainProfileDirectory, type RunningHost, startLocalHost } from './start-host.ts'

interface HandleOptions {
  readonly userData: string
  /** Of a host that ends with this process. Without it: the main one, which may go on alone. */
  readonly profileDirectory?: string | undefined
  readonly nodeExecutable: string
  /** Without it a host can only be stopped. */
  readonly runtime: ShippedRuntime | null
  readonly findProxy?: FindProxy
  /** Without them the host gets no key of the person's. */
  readonly keys?: ProviderKeyStore | undefined
  /** Ends with the host that it was told to. */
  readonly computer?: MacComputerControl | null
  /** Gives a host that has just started the hosted inference of this sign-in. */
  restoreHostedInference?(host: LocalHostRequester): Promise<void>
  /** Gives it the key of the sign-ins at MCP servers. */
  unlockMcpSignIns?(host: LocalHostRequester): Promise<void>
}

/** The host of one profile, which is started when somebody needs it, and again when it has ended. */
export interface LocalAgentHost {
  readonly host: LocalHostRequester
  withClient<T>(use: (host: LocalHostRequester) => Promise<T>): Promise<T>
  /** Has the host forget these keys of hosted inference. It is not started for that. */
  lockHostedInference(keys: Promise<readonly string[]>): Promise<void>
  refreshHostedInference(): Promise<void>
  /** Whether anything asked for the host in this run. */
  readonly isUsed: boolean
  /** Has a host answer that was given its keys. */
  ensureRunning(): Promise<void>
  /** Refuses everything from now on. Without `force` a host with background operation goes on. */
  shutdown(force?: boolean): Promise<void>
  resume(): void
}

const closingLimitMs = 3_000
/** A host whose application is silent for longer than ten minutes runs no routines. */
const greetEveryMs = 4 * 60_000
/** It stops what it works on first. */
const ownClosingLimitMs = 5_000
const unavailable = 'Local host action unavailable'

/** To a person it says nothing that a socket refused; the next request starts the host anew. */
const asSpoken = (error: unknown) =>
  isHostUnreachable(error) && !(error instanceof SpokenFailure)
    ? new SpokenFailure('Local agents stopped on this computer. Try again.', 'network', { cause: error })
    : error

export function createLocalAgentHost(options: HandleOptions): LocalAgentHost {
  const { userData, profileDirectory, runtime, keys, computer } = options
  const directory = profileDirectory ?? mainProfileDirectory(userData)
  /** The host that was given its keys. Once it was silent for too long, the next request looks for it anew. */
  let ours: { readonly client: Promise<LocalHostRequester>; isDoubted: boolean } | null = null
  let isUsed = false
  let isClosed = false
  let isInitialized = false
  let closing: Promise<void> | null = null
  /** The process of a host that ends with this one. */
  let child: ChildProcess | null = null

  function supervised(started: ChildProcess): void {
    child = started
    started.once('exit', () => {
      if (child === started) child = null
    })
    if (isClosed) started.kill('SIGKILL')
  }

  async function start(): Promise<RunningHost> {
    if (isInitialized) await computer?.close().catch(() => undefined)
    if (!runtime) throw new Error('This Desktop build needs the Local runtime resources')
    const running = await startLocalHost({
      ...options,
      runtime,
      replaceOldBuild: true,
      ...(profileDirectory !== undefined && { supervised }),
    })
    const { client } = running
    if (computer) await client.request('configureMacOpenClawComputer', { endpoint: null })
    if (!isInitialized) {
      // An earlier run may have left it keys of a sign-in that has ended.
      await client.request('lockQuillmarInference', { keys: null })
      isInitialized = true
    }
    await keys?.restore(client)
    await options.unlockMcpSignIns?.(client).catch(() => undefined)
    await options.restoreHostedInference?.(client).catch(() => undefined)
    return running
  }

  /** Whatever is asked of it also tells whether it is still there. */
  function ownHost(): Promise<LocalHostRequester> {
    if (ours && !ours.isDoubted) return ours.client
    const forget = () => {
      if (ours === own) ours = null
    }
    const watch = ({ client, hello }: RunningHost): LocalHostRequester => ({
      async request(method, ...input) {
        try {
          const answer = await client.request(method, ...input)
          // The system may have started another one in its place, which has no keys. Ours listens no longer then.
          const isOurs = method !== 'hello' || (answer as LocalHostHello).pid === hello.pid
          if (!isOurs) throw Object.assign(new Error(unavailable), { code: 'ECONNREFUSED' })
          return answer
        } catch (error) {
          if (isHostUnreachable(error)) forget()
          // A busy one is late with its greeting too.
          else if (isTimeout(error) && method !== 'hello') own.isDoubted = true
          throw error
        }
      },
    })
    const own = { client: start().then(watch), isDoubted: false }
    own.client.catch(forget)
    ours = own
    return own.client
  }

  async function withClient<T>(use: (host: LocalHostRequester) => Promise<T>): Promise<T> {
    if (isClosed) throw new Error(unavailable)
    isUsed = true
    const client = await ownHost()
    if (isClosed) throw new Error(unavailable)
    try {
      return await use(client)
    } catch (error) {
      throw asSpoken(error)
    }
  }

  const host: LocalHostRequester = {
    async request(method, ...input) {
      const send = () => withClient((client) => client.request(method, ...input))
      try {
        return await send()
      } catch (error) {
        // Nobody listened, so nothing was sent: an idle host has ended, and another one can take the request.
        const { cause } = error as Error
        const { code } = (cause ?? {}) as NodeJS.ErrnoException
        const wasSent = code !== 'ENOENT' && code !== 'ECONNREFUSED'
        // A greeting changes nothing, so it may also arrive twice.
        const canRepeat = !wasSent || (method === 'hello' && isHostUnreachable(cause))
        if (isClosed || !canRepeat) throw error
        return send()
      }
    },
  }

  const startedHost = async () => (await ours?.client.catch(() => null)) ?? null

  /** A host that this run never started. */
  async function foreignHost(): Promise<LocalHostRequester | null> {
    const exists = await lstat(directory).then(
      () => true,
      () => false,
    )
    return exists ? createLocalHostClient(await resolveLocalProfile(directory)) : null
  }

  async function stop(force: boolean): Promise<void> {
    const client = (await startedHost()) ?? (force ? await foreignHost() : null)
    if (!client) return
    try {
      if (force || !(await client.request('background'))) await client.request('shutdown')
    } catch (error) {
      if (!isHostUnreachable(error)) throw error
    }
  }

  async function close(force: boolean): Promise<void> {
    const [computerClosed] = await Promise.allSettled([computer?.close()])
    const stopped = stop(force).then(async () => {
      if (child) await once(child, 'exit')
      return true
    })
    const limitMs = child ? ownClosingLimitMs : closingLimitMs
    try {
      const isStopped = await Promise.race([stopped, pause(limitMs).then(() => false)])
      // The application cannot wait for it. One that may go on alone can be slow in the middle of its work.
      if (!isStopped && (force || child)) {
        child?.kill('SIGKILL')
        await endLockHolder(join(directory, 'catalog.sqlite'))
      }
    } finally {
      ignoreFailure(stopped)
      ours = null
    }
    if (computerClosed.status === 'rejected') throw computerClosed.reason
  }

  async function greet(): Promise<void> {
    const client = isClosed ? null : await startedHost()
    await client?.request('hello').catch(async (error: NodeJS.ErrnoException) => {
      // A host that ends by itself takes its socket along. One that crashed is missed by its routines.
      if (error.code !== 'ECONNREFUSED') throw error
      await host.request('hello')
    })
  }
  setInterval(() => ignoreFailure(greet()), greetEveryMs).unref()

  return {
    host,
    withClient,
    get isUsed() {
      return isUsed
    },
    async lockHostedInference(closedKeys) {
      const keys = await closedKeys
      if (keys.length === 0) return
      const locked = startedHost().then((client) => client?.request('lockQuillmarInference', { keys }))
      // Their bridges are closed already, so nobody needs to wait for a host that stands still or is starting.
      await Promise.race([locked, pause(closingLimitMs)])
    },
    async refreshHostedInference() {
      const client = isClosed ? null : await startedHost()
      if (client) await options.restoreHostedInference?.(client)
    },
    async ensureRunning() {
      await host.request('hello').catch((error: unknown) => {
        // It runs and is only slow, for which what is asked of it next has more patience.
        if (!isTimeout(error)) throw error
      })
    },
    shutdown(force = false) {
      isClosed = true
      closing ??= close(force)
      return closing
    },
    resume() {
      isClosed = false
      closing = null
    },
  }
}
