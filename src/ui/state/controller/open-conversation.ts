import { errorText } from '#shared/api-error.ts'
import { frameClock } from '#ui/base/common/frame-clock.ts'
import type { ConversationUsage } from '../api/conversation-usage.ts'
import { newestForCache } from '../conversation/cached-record.ts'
import { createConversationClient } from '../conversation/client.ts'
import { connectConversationStream } from '../conversation/connect-conversation.ts'
import { followConversationCheckpoints } from '../conversation/follow-checkpoints.ts'
import type { ConversationRecord } from '../conversation/types.ts'
import { createUsageStore } from '../conversation/usage-store.ts'
import { saveQuietly } from './local-save.ts'
import type { RefuseAgent } from './lose-agent.ts'
import { refreshSucceeded } from './refresh-rules.ts'
import type { ControllerState, OpenConversation } from './state.ts'
import type { WorkspaceController } from './types.ts'

const publishIntervalMs = 16

export function saveRecentConversation({ cache, agentId, conversation }: ControllerState): void {
  if (agentId === null || !conversation) return
  const recent = newestForCache(conversation.client.getRecentConversation())
  saveQuietly(cache?.saveConversation(agentId, recent), 'Conversation')
}

export interface ConversationOpener {
  open(record: ConversationRecord): void
  /**
   * Takes in what was read from the service, and opens the conversation with it if need be. `arrivals` are those that the
   * conversation's client counted when the read began.
   */
  show(read: ConversationRecord, arrivals: number | undefined): void
}

export function createConversationOpener(
  state: ControllerState,
  send: WorkspaceController['send'],
  refused: RefuseAgent,
  loadOlder: WorkspaceController['loadOlder'],
): ConversationOpener {
  const { api, bridge } = state

  function warm(conversation: OpenConversation): void {
    const { organizationId, conversationId } = state.getSnapshot()
    const isCurrent = state.conversation === conversation && state.agentId !== null && organizationId !== null
    if (!isCurrent || conversation.isWarm || !conversation.client.getSnapshot().conversation.can_send) return
    conversation.isWarm = true
    // It only saves the agent time.
    api.conversations.warm({ organizationId, agentId: state.agentId!, conversationId }).catch(() => undefined)
  }

  /** Nobody who reads upwards could see that something is missing. */
  function closeGap(conversation: OpenConversation): void {
    if (state.conversation === conversation && conversation.client.hasGap()) void loadOlder()
  }

  /** A message that was on its way when the conversation was left goes on by itself, once. */
  async function resendRestored(conversation: OpenConversation): Promise<void> {
    // Whoever opens the conversation finishes first.
    await Promise.resolve()
    const isWaiting =
      state.conversation === conversation &&
      state.held !== null &&
      state.held.key === conversation.restoredKey &&
      state.deliveringKey === null
    const { pending, page } = state.getSnapshot()
    if (!isWaiting || pending || !page?.selected_agent || !conversation.client.getSnapshot().canSend) return
    conversation.restoredKey = null
    try {
      await send()
    } catch (error) {
      state.publish({ error: errorText(error, 'Delivery is uncertain. Retry to confirm.') })
    }
  }

  function open(record: ConversationRecord): void {
    const { agentId, cache, held, accepted } = state
    const { organizationId, conversationId } = state.getSnapshot()
    if (agentId === null || !cache || organizationId === null) return
    const closing = new AbortController()
    const motion = typeof matchMedia === 'function' ? matchMedia('(prefers-reduced-motion: reduce)') : null
    const client = createConversationClient(record, {
      accepted: accepted?.receipt ?? null,
      acceptedAt: accepted?.at ?? null,
      animateText: () => !motion?.matches,
      ...(motion && { revealClock: frameClock }),
      deltaPublishIntervalMs: publishIntervalMs,
    })
    client.snapshot(record)
    if (held) client.restoreDelivery(held)

    const conversation: OpenConversation = {
      client,
      usage: createUsageStore<ConversationUsage>((signal) =>
        api.conversations.usage({ organizationId, agentId, conversationId, signal }),
      ),
      signal: closing.signal,
      lastLiveAt: 0,
      failedRefreshes: 0,
      isWarm: false,
      restoredKey: held?.key ?? null,
      close() {
        closing.abort()
        conversation.usage.dispose()
        client.dispose()
      },
    }
    state.conversation = conversation
    const isCurrent = (): boolean => state.conversation === conversation

    state.publish({ usage: conversation.usage.getSnapshot() })
    conversation.usage.subscribe(() => state.publish({ usage: conversation.usage.getSnapshot() }))
    const stopFollowing = followConversationCheckpoints(client, (update) => state.publish(update))

    let readFailure: unknown
    async function read(): Promise<ConversationRecord> {
      try {
        return await api.conversations.read({ organizationId: organizationId!, agentId: agentId!, conversationId })
      } catch (error) {
        readFailure = error
        throw error
      }
    }
    const stopStream = connectConversationStream({
      bridge,
      organizationId,
      agentId,
      client,
      data: cache,
      current: isCurrent,
      live(isLive) {
        conversation.lastLiveAt = isLive ? Date.now() : 0
        if (isLive) refreshSucceeded(state)
      },
      // The client takes the snapshot in right after this call.
      onSnapshot() {
        queueMicrotask(() => {
          warm(conversation)
          closeGap(conversation)
        })
        void resendRestored(conversation)
        // Its news are read now, and its question may be answered: the roster would only learn it with its next reload.
        const known = cache.agents.get(agentId)?.value
        if (known?.has_unread_updates || known?.attention) cache.agents.utils.refetch().catch(() => undefined)
      },
      probeAccess: read,
      onLineBack: api.conversations.onLineBack,
      async catchUp() {
        const arrivals = client.arrivals()
        const record = await read()
        if (isCurrent()) show(record, arrivals)
      },
      revoked: () => void refused(agentId, readFailure),
      failed: (error) => state.publish({ error: errorText(error, 'Conversation could not be saved locally.') }),
    })
    closing.signal.addEventListener('abort', () => {
      stopStream?.()
      stopFollowing()
    })
    void resendRestored(conversation)
  }

  const show: ConversationOpener['show'] = (read, arrivals) => {
    if (state.conversation) state.conversation.client.snapshot(read, arrivals)
    else open(read)
    const { conversation } = state
    if (!conversation) return
    warm(conversation)
    closeGap(conversation)
    refreshSucceeded(state)
    saveRecentConversation(state)
    void resendRestored(conversation)
  }

  return { open, show }
}
