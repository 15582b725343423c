import { isApiStatus, serviceUnavailableCode } from '#shared/api-error.ts'
import { systemClock } from '#shared/clock.ts'
import { lastGoodAgent } from '../cache/known-agents.ts'
import { readAgentPage } from '../cache/pages.ts'
import { carrySettledRun } from '../conversation/cached-record.ts'
import { saveQuietly } from './local-save.ts'
import type { RefuseAgent } from './lose-agent.ts'
import type { ConversationOpener } from './open-conversation.ts'
import { isAccessRefused, isDraining, isStarting, refreshFailed, serviceAnswered } from './refresh-rules.ts'
import { refusalText } from './reply-error.ts'
import type { ControllerState } from './state.ts'

const checkMs = 2000
const quietStreamMs = 25_000

export interface FallbackRefresh {
  /** Looks after the open conversation from now on, until it closes. */
  start(): void
  refresh(): Promise<void>
}

/** Reads the open conversation again while its event stream is quiet. */
export function createFallbackRefresh(
  state: ControllerState,
  { show }: ConversationOpener,
  refused: RefuseAgent,
): FallbackRefresh {
  const { api } = state

  function start(): void {
    state.stopFallback?.()
    state.stopFallback = systemClock.after(checkMs, () => {
      const lastLiveAt = state.conversation?.lastLiveAt ?? 0
      // A clock that was set back must not hold the reading up.
      if (Math.abs(Date.now() - lastLiveAt) < quietStreamMs) start()
      else void refresh()
    })
  }

  function failed(error: unknown, agentId: string): void {
    const { conversation } = state
    if (isAccessRefused(error)) void refused(agentId, error)
    else if (isApiStatus(error, 503)) {
      if (serviceUnavailableCode(error)) serviceAnswered(state)
      const isUpdating = conversation?.client.getSnapshot().connection === 'updating'
      if (serviceUnavailableCode(error) || !isUpdating) {
        conversation?.client.connection(isDraining(error) ? 'updating' : 'reconnecting')
      }
      const { starting } = state.getSnapshot()
      if (starting && isDraining(error)) state.publish({ starting: false })
      else if (!starting && isStarting(state, error)) state.publish({ starting: true, error: null })
    } else if (conversation) refreshFailed(state)
    else state.publish({ error: refusalText(error, 'Could not reconnect.') })
  }

  async function refresh(): Promise<void> {
    state.stopFallback?.()
    state.stopFallback = null
    const { selection, agentId, cache, conversation } = state
    const { organizationId, conversationId, page } = state.getSnapshot()
    if (agentId === null || !cache || organizationId === null) return
    const isCurrent = (): boolean => state.selection === selection && state.conversation === conversation
    try {
      if (!page?.selected_agent) {
        const fresh = await readAgentPage(api, organizationId, agentId, lastGoodAgent(cache, agentId))
        if (!isCurrent()) return
        saveQuietly(cache.savePage(agentId, fresh), 'Agent')
        state.publish({ page: fresh })
      }
      const run = conversation?.client.getSnapshot().conversation.run
      const settled = carrySettledRun(run?.run_id ?? state.accepted?.receipt.run_id, run)
      const arrivals = conversation?.client.arrivals()
      const read = await api.conversations.read({ organizationId, agentId, conversationId, runId: settled.runId })
      if (!isCurrent()) return
      if (!conversation) state.publish({ error: null, pending: false })
      show(settled.keep(read), arrivals)
      if (!conversation) state.sync?.viewChanged()
    } catch (error) {
      if (isCurrent()) failed(error, agentId)
    } finally {
      if (state.selection === selection && state.agentId !== null) start()
    }
  }

  return { start, refresh }
}
