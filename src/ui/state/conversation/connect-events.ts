import { isApiStatus, serviceUnavailableCode } from '#shared/api-error.ts'
import { jittered } from '#shared/backoff.ts'
import { type Clock, systemClock } from '#shared/clock.ts'
import { servicePath } from '#shared/service-call.ts'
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
  readonly runtime?: Clock
}

const firstDelay = 1000
const longestDelay = 30_000

/** Follows the events of one conversation until it is stopped, access is lost or an update cannot be read. */
export function connectAgentEvents(options: AgentEventsOptions): () => void {
  const { organizationId, agentId, conversationId, event: deliver, reconnecting, runtime = systemClock } = options
  const address =
    (options.baseUrl ?? '') +
    servicePath({
      path: '/agents/{id}/orlet/events',
      params: { organization_id: organizationId, id: agentId },
      query: { conversation_id: conversationId, device_activity_providers: 'codex,mivet,claude' },
    })
  const timer = createTimer(runtime)
  let source: AgentEventSource | null = null
  let hasSnapshot = false
  let isStopped = false
  let delay = firstDelay

  const closeSource = (): void => {
    source?.close()
    source = null
  }
  const stop = (): void => {
    isStopped = true
    timer.stop()
    closeSource()
  }

  const open = (): void => {
    const opened = options.createSource(address)
    source = opened
    hasSnapshot = false
    for (const kind of eventKinds) {
      opened.addEventListener(kind, (event) => {
        if (!isStopped && source === opened) receive(kind, event)
      })
    }
  }

  const reconnectLater = (): void => {
    if (isStopped || timer.isRunning()) return
    closeSource()
    timer.start(Math.round(jittered(delay, runtime)), () => void reconnect())
    delay = Math.min(delay * 2, longestDelay)
  }

  const reconnect = async (): Promise<void> => {
    try {
      await options.probeAccess()
      if (!isStopped) open()
    } catch (error) {
      if (isStopped) return
      if ([401, 403, 404].some((status) => isApiStatus(error, status))) {
        stop()
        deliver({ type: 'error', code: 'unauthorized', message: 'Agent access is no longer authorized.' })
        return
      }
      const code = serviceUnavailableCode(error)
      if (code === 'deploy_draining') reconnecting('update')
      else if (code === 'gateway_starting' || code === 'gateway_failed') reconnecting()
      reconnectLater()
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
      stop()
      deliver({ type: 'error', message: 'The agent sent an unreadable update. Refresh to reconnect.' })
    }
  }

  open()
  return stop
}
