import { errorText, isApiStatus } from '#shared/api-error.ts'
import type { Clock } from '#shared/clock.ts'
import type { ComputerConnection } from '#ui/state/api/agent-computer-records.ts'
import type { ComputerSnapshot } from './snapshot.ts'

export const isDenied = (error: unknown): boolean => [401, 403, 404].some((status) => isApiStatus(error, status))

const timeoutMs = 30_000
const againMs = 2000
/** So long before its end an address is exchanged for a new one. */
const renewalMs = 5000

export interface LiveConnectionOptions {
  readonly clock: Clock
  readonly ask: (signal: AbortSignal) => Promise<ComputerConnection>
  readonly getSnapshot: () => ComputerSnapshot
  readonly patch: (change: Partial<ComputerSnapshot>) => void
  /** Whether the computer may be connected to now. Asked before every call. */
  readonly isPossible: () => boolean
}

/** Keeps the address of the computer fresh for as long as somebody wants it. */
export interface LiveConnection {
  isWanted: boolean
  readonly url: string | undefined
  /** A renewal goes unseen, but not what the person has asked for. */
  connect(isAsked?: boolean): Promise<void>
  /** Stops everything and forgets the address. It may still be wanted. */
  drop(): void
  /** Nobody looks: keeps a live address, but renews it no longer. */
  rest(): void
  /** Goes on with the address that was kept, if it lasts. */
  wake(): Promise<void>
}

const expiryOf = ({ expires_at }: ComputerConnection): number => Date.parse(expires_at ?? '')

export function createLiveConnection(options: LiveConnectionOptions): LiveConnection {
  const { clock, getSnapshot, patch } = options
  let running: AbortController | null = null
  let stopTimer: (() => void) | null = null
  /** The last address had to be exchanged at once. If they all do, that must not go on without a pause. */
  let isShortLived = false

  function cancel(): void {
    running?.abort()
    running = null
    stopTimer?.()
    stopTimer = null
  }

  function drop(): void {
    cancel()
    const { connection, connecting } = getSnapshot()
    if (connection || connecting) patch({ connection: null, connecting: false })
  }

  function connectAfter(ms: number): void {
    stopTimer?.()
    stopTimer = clock.after(Math.max(0, ms), () => {
      stopTimer = null
      void live.connect()
    })
  }

  const isLive = (connection: ComputerConnection | null, spareMs = 0) =>
    connection?.url !== undefined && connection.state === 'ready' && expiryOf(connection) > clock.now() + spareMs

  async function ask(signal: AbortSignal): Promise<ComputerConnection> {
    const connection = await options.ask(signal)
    if (connection.state === 'ready' && !isLive(connection)) {
      throw new Error('The computer connection expired. Connect again to continue.')
    }
    return connection
  }

  function publish(connection: ComputerConnection): void {
    const isStarting = connection.state === 'starting'
    const untilRenewal = expiryOf(connection) - renewalMs - clock.now()
    patch({ connection, connecting: isStarting, connectionError: null, computerControlDenied: false })
    connectAfter(isStarting ? againMs : untilRenewal > 0 || !isShortLived ? untilRenewal : againMs)
    isShortLived = !isStarting && untilRenewal <= 0
  }

  function fail(error: unknown, isAsked: boolean): void {
    const isLasting = isLive(getSnapshot().connection)
    const connectionError = errorText(error, 'The computer could not connect. Try again.')
    if (isDenied(error)) {
      live.isWanted = false
      drop()
      patch({ computerControlDenied: true, connectionError })
      return
    }
    if (isLasting) connectAfter(againMs)
    if (isAsked || !isLasting) patch({ connecting: false, connectionError })
  }

  const live: LiveConnection = {
    isWanted: false,
    get url() {
      return getSnapshot().connection?.url
    },

    async connect(isAsked = false) {
      cancel()
      if (!live.isWanted || !options.isPossible()) return drop()
      const call = new AbortController()
      running = call
      if (isAsked || !isLive(getSnapshot().connection)) patch({ connecting: true, connectionError: null })
      const stopTimeout = clock.after(timeoutMs, () => {
        cancel()
        fail(new Error('The computer is taking too long to connect. Try reconnecting.'), isAsked)
      })
      try {
        const connection = await ask(call.signal)
        if (running === call) publish(connection)
      } catch (error) {
        if (running === call) fail(error, isAsked)
      } finally {
        stopTimeout()
        if (running === call) running = null
      }
    },

    drop,

    rest() {
      cancel()
      if (!live.isWanted || !isLive(getSnapshot().connection)) drop()
      else patch({ connecting: false })
    },

    async wake() {
      const { connection } = getSnapshot()
      if (connection && isLive(connection, renewalMs)) connectAfter(expiryOf(connection) - renewalMs - clock.now())
      else await live.connect()
    },
  }
  return live
}
