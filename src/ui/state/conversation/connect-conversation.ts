import type { Clock } from '#shared/clock.ts'
import { newestForCache } from './cached-record.ts'
import { type AgentEventsOptions, connectAgentEvents } from './connect-events.ts'
import { canStream, nativeEventSource, type StreamBridge } from './event-source.ts'
import type { AgentEvent, ConversationClient, ConversationRecord } from './types.ts'

export interface ConversationStreamOptions {
  readonly bridge: StreamBridge
  readonly organizationId: string
  readonly agentId: string
  readonly client: Pick<ConversationClient, 'getSnapshot' | 'connection' | 'event' | 'getRecentConversation'>
  readonly data: { saveConversation(agentId: string, record: ConversationRecord): Promise<unknown> }
  /** True while the caller still shows this conversation. */
  readonly current: () => boolean
  readonly live?: (isLive: boolean) => void
  readonly onSnapshot?: () => void
  readonly probeAccess: () => Promise<unknown>
  readonly catchUp: () => Promise<unknown>
  readonly onLineBack?: AgentEventsOptions['onLineBack']
  readonly revoked: (message: string) => void
  readonly failed: (error: unknown) => void
  readonly runtime?: Clock
}

/** These say that the agent is there; a heartbeat says nothing else. */
const signsOfLife = ['snapshot', 'delta', 'message', 'run', 'browser', 'agent_browser', 'ui_action', 'heartbeat']
const unsavedKinds: readonly AgentEvent['type'][] = ['delta', 'reasoning', 'error']

/** Joins a conversation to its event stream, and the cached copy to the conversation. Null without streams. */
export function connectConversationStream(options: ConversationStreamOptions): (() => void) | null {
  const { bridge, organizationId, agentId, client, data, current, live, onSnapshot, revoked, failed } = options
  if (!canStream(bridge)) return null
  const conversationId = client.getSnapshot().conversation.conversation_id

  const createSource = () => {
    const source = nativeEventSource(bridge, agentId, conversationId)
    let hasSnapshot = false
    for (const kind of signsOfLife) {
      source.addEventListener(kind, () => {
        hasSnapshot ||= kind === 'snapshot'
        if (hasSnapshot && current()) live?.(true)
      })
    }
    return source
  }

  const save = async (): Promise<void> => {
    try {
      await data.saveConversation(agentId, newestForCache(client.getRecentConversation()))
    } catch (error) {
      if (current()) failed(error)
    }
  }

  return connectAgentEvents({
    organizationId,
    agentId,
    conversationId,
    createSource,
    probeAccess: options.probeAccess,
    catchUp: options.catchUp,
    onLineBack: options.onLineBack,
    ...(options.runtime && { runtime: options.runtime }),
    reconnecting(mode) {
      if (mode !== 'renewal') live?.(false)
      if (current()) client.connection(mode === 'update' ? 'updating' : 'reconnecting')
    },
    event(event) {
      if (!current()) return
      if (event.type === 'error') live?.(false)
      if (event.type === 'snapshot' && event.conversation_id === conversationId) onSnapshot?.()
      client.event(event)
      if (event.type === 'error' && event.code === 'unauthorized') revoked(event.message)
      if (!unsavedKinds.includes(event.type)) void save()
    },
  })
}
