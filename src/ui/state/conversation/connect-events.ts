import { isApiStatus, serviceUnavailableCode } from '#shared/api-error.ts'
import { jittered } from '#shared/backoff.ts'
import { type Clock, systemClock } from '#shared/clock.ts'
import { servicePath } from '#shared/service-call.ts'
import { lacksCardCheck, loadCardCheck } from '../api/card-check.ts'
import type { Line } from '../api/line.ts'
import type { AgentEventSource, SourceEvent } from './event-source.ts'
import { type EventKind, eventKinds, readAgentEvent } from './events.ts'
import { createTimer } from './timer.ts'
import type { AgentEvent } from './types.ts'

/** `update`: the service is being redeployed. `renewal`: a planned reopening. */
export type ReconnectMode = 'update' | 'renewal'

export interface AgentEventsOptions {
  readonly baseUrl?: string
  readonly organizationId: string
  readonly agentId: string
  readonly conversationId: string
  readonly event: (event: AgentEvent) => void
  readonly reconnecting: (mode?: ReconnectMode) => void
  readonly createSource: (address: string) => AgentEventSource
  /** Fails when the conversation cannot be read. */
  readonly probeAccess: () => Promise<unknown>
  /** Reads the conversation and takes it in, as an event that could not be read may have said something new. */
  readonly catchUp: () => Promise<unknown>
  /** Runs the listener each time the service can be reached again. Returns what ends that. */
  readonly onLineBack?: Line['onBack'] | undefined
  readonly runtime?: Clock
}

const firstDelay = 1000
const longestDelay = 30_000

const isAccessRefusal = (error: unknown): boolean => [401, 403, 404].some((status) => isApiStatus(error, status))

/** Follows the events of one conversation until it is stopped or access is lost. */
export function connectAgentEvents(options: AgentEventsOptions): () => void {
  const { organizationId, agentId, conversationId, event: deliver, reconnecting, runtime = systemClock } = options
  const address =
    (options.baseUrl ?? '') +
    servicePath({
      path: '/agents/{agentId}/orlet/events',
      params: { organizationId, agentId },
      query: { conversation_id: conversationId, device_activity_providers: 'codex,mivet,claude' },
    })
  const timer = createTimer(runtime)
  const catchUpTimer = createTimer(runtime)
  let source: AgentEventSource | null = null
  let hasSnapshot = false
  let isStopped = false
  let delay = firstDelay
  let catchUpDelay = 0
  /** Runs while an event waits for the check of its cards. Those that come after it wait too. */
  let waiting: Promise<void> | null = null

  const closeSource = (): void => {
    source?.close()
    source = null
  }
  const stop = (): void => {
    isStopped = true
    stopWatchingLine?.()
    timer.stop()
    catchUpTimer.stop()
    closeSource()
  }
  const loseAccess = (): void => {
    stop()
    deliver({ type: 'error', code: 'unauthorized', message: 'Agent access is no longer authorized.' })
  }

  const open = (): void => {
    const opened = options.createSource(address)
    source = opened
    hasSnapshot = false
    for (const kind of eventKinds) {
      opened.addEventListener(kind, (event) =>
        inTurn(event, () => {
          if (!isStopped && source === opened) receive(kind, event)
        }),
      )
    }
  }

  const inTurn = ({ data }: SourceEvent, take: () => void): void => {
    if (!waiting && !(data !== undefined && lacksCardCheck(data))) return take()
    // Without its check a card cannot be read, and the conversation is read anew.
    const turn = (waiting ?? loadCardCheck().catch(() => undefined)).then(take)
    waiting = turn
    void turn.finally(() => {
      if (waiting === turn) waiting = null
    })
  }

  const reconnectLater = (): void => {
    if (isStopped || timer.isRunning()) return
    closeSource()
    timer.start(Math.round(jittered(delay, runtime)), () => void reconnect())
    delay = Math.min(delay * 2, longestDelay)
  }

  /** Without its stream the conversation is read every few seconds, which costs the service more. */
  const reconnectSoon = (): void => {
    if (!timer.isRunning() || delay <= 2 * firstDelay) return
    timer.stop()
    delay = firstDelay
    reconnectLater()
  }

  const reconnect = async (): Promise<void> => {
    try {
      await options.probeAccess()
      if (!isStopped) open()
    } catch (error) {
      if (isStopped) return
      if (isAccessRefusal(error)) return loseAccess()
      const code = serviceUnavailableCode(error)
      if (code === 'deploy_draining') reconnecting('update')
      else if (code === 'gateway_starting' || code === 'gateway_failed') reconnecting()
      reconnectLater()
    }
  }

  /** At once, and then less and less often while the service goes on sending what cannot be read. */
  const catchUpSoon = (): void => {
    if (isStopped || catchUpTimer.isRunning()) return
    catchUpTimer.start(Math.round(jittered(catchUpDelay, runtime)), () => void catchUp())
    catchUpDelay = Math.min(Math.max(catchUpDelay * 2, firstDelay), longestDelay)
  }

  const catchUp = async (): Promise<void> => {
    try {
      await options.catchUp()
    } catch (error) {
      if (isStopped) return
      if (isAccessRefusal(error)) loseAccess()
      else catchUpSoon()
    }
  }

  const handle = (kind: EventKind, data: string): void => {
    const event = readAgentEvent(kind, data)
    if (!event) return
    if (event.type === 'renew') {
      reconnecting(hasSnapshot ? 'renewal' : undefined)
      if (!hasSnapshot) return reconnectLater()
      closeSource()
      return open()
    }
    if (event.type === 'error' && event.code === 'unavailable') {
      reconnecting(event.recovery_code === 'deploy_draining' ? 'update' : undefined)
      return reconnectLater()
    }
    if (event.type === 'error' && event.code === 'unauthorized') stop()
    if (event.type === 'snapshot') {
      delay = firstDelay
      catchUpDelay = 0
      catchUpTimer.stop()
      hasSnapshot = true
    }
    deliver(event)
  }

  const receive = (kind: EventKind, { data }: SourceEvent): void => {
    if (data === undefined) {
      reconnecting()
      return reconnectLater()
    }
    try {
      handle(kind, data)
    } catch (error) {
      console.warn('An update of the agent could not be taken in', error)
      catchUpSoon()
    }
  }

  const stopWatchingLine = options.onLineBack?.(reconnectSoon)
  open()
  return stop
}
