import { isHostUnreachable, LocalHostError } from '#machine/local-agents/client.ts'
import type { LocalHostRequester } from '#shared/local-agents/methods.ts'
import { ignoreFailure } from '../ignore-failure.ts'
import {
  type ComputerDriver,
  ComputerDriverShutdownError,
  isGranted,
  type MacComputerAccess,
  permissionsMissing,
} from './access.ts'

interface Connection {
  readonly host: LocalHostRequester
  readonly lifetime: AbortController
  readonly watchdog: NodeJS.Timeout
  driver: ComputerDriver | null
  /** The host's own name for it. */
  id: string | null
}

/** Lets conversations with Local agents see and operate this Mac: all of them through one driver. */
export interface MacComputerControl {
  status(host: LocalHostRequester, threadId: string): Promise<string>
  change(host: LocalHostRequester, threadId: string, isEnabled: boolean): Promise<null>
  close(): Promise<void>
  /** For the model connection that used it. */
  closeConnection(id: string): Promise<void>
}

const watchMs = 1_000
const unconfirmed = 'Computer driver cleanup could not be confirmed. Restart Quillmar.'
const changing = 'Computer control is already changing'

export function createMacComputerControl({ session, permissions, open }: MacComputerAccess): MacComputerControl {
  let connection: Connection | null = null
  let closing: Promise<void> | null = null
  /** The step that a close waits for. A failed change closes too, so it is not the whole change. */
  let running: Promise<void> | null = null
  let isBroken = false
  let isSubscribed = false

  const localState = () => {
    if (session.state() !== 'available') return 'session-unavailable'
    return isGranted(permissions()) ? 'off' : 'permission-required'
  }

  function assertUsable(): void {
    const state = localState()
    if (state === 'session-unavailable') throw new Error('Unlock and wake this Mac to use computer control')
    if (state === 'permission-required') throw new Error(permissionsMissing)
  }

  function assertWorking(): void {
    if (isBroken) throw new Error(unconfirmed)
  }

  function watch(): void {
    if (!connection || closing) return
    try {
      assertUsable()
      connection.driver?.assertCurrent()
    } catch {
      ignoreFailure(close())
    }
  }

  async function end(ended: Connection): Promise<void> {
    ended.lifetime.abort(new Error('Computer control was turned off'))
    clearInterval(ended.watchdog)
    // Begun at once, though a change may still have to settle.
    const closed = ended.driver?.close()
    ignoreFailure(closed)
    await running?.catch(() => undefined)
    const { driver, host } = ended
    try {
      await (closed ?? driver?.close())
    } finally {
      const socketPath = driver?.endpoint.socketPath
      if (socketPath !== undefined) {
        await host.request('configureMacOpenClawComputer', { endpoint: null, socketPath }).catch((error: unknown) => {
          if (!isHostUnreachable(error)) throw error
        })
      }
    }
  }

  async function close(): Promise<void> {
    if (closing) return closing
    if (!connection) return assertWorking()
    closing = end(connection)
      .catch((error: unknown) => {
        isBroken = true
        throw error
      })
      .finally(() => {
        connection = null
        closing = null
      })
    return closing
  }

  async function connect(current: Connection, threadId: string): Promise<void> {
    const { signal } = current.lifetime
    const assertCurrent = () => {
      signal.throwIfAborted()
      assertUsable()
    }
    current.driver ??= await open({ signal, assertCurrent })
    current.driver.assertCurrent()
    const { endpoint } = current.driver
    current.id = await current.host.request('configureMacOpenClawComputer', { threadId, endpoint })
    assertCurrent()
  }

  async function turnOn(host: LocalHostRequester, threadId: string): Promise<void> {
    if (!isSubscribed) session.subscribe(watch)
    isSubscribed = true
    assertUsable()
    const isNew = connection === null
    const current = (connection ??= {
      host,
      lifetime: new AbortController(),
      watchdog: setInterval(watch, watchMs).unref(),
      driver: null,
      id: null,
    })
    const step = connect(current, threadId)
    running = step
    try {
      await step
    } catch (error) {
      if (error instanceof ComputerDriverShutdownError) isBroken = true
      if (isNew || !(error instanceof LocalHostError)) await close()
      throw error
    } finally {
      running = null
    }
  }

  async function turnOff(host: LocalHostRequester, threadId: string): Promise<void> {
    const before = connection
    const id = before?.id
    const state = await host.request('openClawComputer', { threadId })
    // Another conversation may have it.
    if (before && connection === before && !running && before.id === id && state === 'enabled') await close()
  }

  return {
    async status(host, threadId) {
      assertWorking()
      if (closing) return 'stopping'
      const state = await host.request('openClawComputer', { threadId })
      return state === 'off' ? localState() : state
    },
    async change(host, threadId, isEnabled) {
      assertWorking()
      if (closing || running) throw new Error(changing)
      await (isEnabled ? turnOn : turnOff)(host, threadId)
      return null
    },
    close,
    async closeConnection(id) {
      const before = connection
      await running?.catch(() => undefined)
      if (before && connection === before && before.id === id) await close()
    },
  }
}
