import { errorText, isApiStatus } from '#shared/api-error.ts'
import { conversationKey, mainConversation } from '#shared/keys.ts'
import type { AgentsPage } from '../api/records.ts'
import { lastGoodAgent } from '../cache/known-agents.ts'
import { rosterPage } from '../cache/local-tables.ts'
import { readAgentPage } from '../cache/pages.ts'
import type { DraftRecord } from '../cache/rows.ts'
import { carrySettledRun } from '../conversation/cached-record.ts'
import { closeConversation } from './close-conversation.ts'
import { composerOfDraft, currentDraft, draftFailure, knownDraft, saveDraft } from './composer.ts'
import { detachCache } from './detach-cache.ts'
import type { FallbackRefresh } from './fallback-refresh.ts'
import { saveQuietly } from './local-save.ts'
import type { RefuseAgent } from './lose-agent.ts'
import { type ConversationOpener, saveRecentConversation } from './open-conversation.ts'
import { isAccessRefused, isDraining, isStarting, refreshFailed } from './refresh-rules.ts'
import { refusalText } from './reply-error.ts'
import { closedScreens } from './snapshot.ts'
import type { ControllerState } from './state.ts'
import type { ComposerValues, WorkspaceController, WorkspaceSnapshot } from './types.ts'

const unreadable = 'Could not refresh cached agents.'

export function createSelection(
  state: ControllerState,
  conversations: ConversationOpener,
  fallback: FallbackRefresh,
  refused: RefuseAgent,
): WorkspaceController['selectAgent'] {
  const { api, history } = state

  /** Takes up the draft of a conversation, with the message that may still wait in it. */
  function takeDraft(draft: DraftRecord | null | undefined): ComposerValues {
    state.held = draft?.operation ?? null
    state.accepted = draft?.receipt ? { receipt: draft.receipt, at: draft.acceptedAt ?? Date.now() } : null
    return composerOfDraft(draft)
  }

  async function saveLeftDraft(draft: DraftRecord): Promise<void> {
    try {
      await saveDraft(state, draft)
    } catch (error) {
      state.publish({ error: errorText(error, draftFailure) })
    }
  }

  /** Shows what is known of the conversation already, and gives the number of the selection. */
  function enter(
    agentId: string | null,
    conversationId: string,
    knownPage: AgentsPage | null,
    screens: Partial<WorkspaceSnapshot> = {},
  ): number {
    const { cache } = state
    const left = currentDraft(state)
    // The draft is saved as it was before the conversation closes, with the message that may still be on its way.
    if (left) void saveLeftDraft(left)
    // A reply that is under way has come in pieces, which are not saved one by one.
    if (state.conversation?.client.getSnapshot().active) saveRecentConversation(state)
    const selection = ++state.selection
    const closed = closeConversation(state)
    state.agentId = agentId

    const key = agentId === null ? null : conversationKey(agentId, conversationId)
    const composer = takeDraft(key === null ? null : key === left?.id ? left : knownDraft(state, key))
    const { page } = state.getSnapshot()
    const cached = key === null ? undefined : cache?.conversations.get(key)?.value
    const storedPage = knownPage ?? cache?.pages.get(agentId ?? rosterPage)?.value
    // The page may be lost alone. What the roster knows of the agent is enough to show its conversation.
    const cachedPage = cached && !storedPage?.selected_agent ? null : storedPage
    const listed = cached && cache ? lastGoodAgent(cache, agentId) : null
    state.publish({
      ...screens,
      ...closed,
      ...composer,
      conversationId,
      page:
        cachedPage ??
        (listed ? { ...page, selected_agent: listed, agents: [listed] } : page && { ...page, selected_agent: null }),
      pending: !cachedPage,
      error: null,
    })
    if (cached) conversations.open(cached)
    state.sync?.viewChanged()
    return selection
  }

  function readPage(organizationId: string, agentId: string | null): Promise<AgentsPage> {
    // A background refresh of the same page shares the request.
    const cache = state.cache!
    return cache.queryClient.fetchQuery({
      queryKey: ['page', organizationId, agentId ?? rosterPage],
      queryFn: () => readAgentPage(api, organizationId, agentId, lastGoodAgent(cache, agentId)),
      staleTime: 0,
    })
  }

  /** A starting or updating agent can be shown, and often written to, before it can be read. */
  function showUnavailable(error: unknown): boolean {
    const { conversationId, page } = state.getSnapshot()
    const agent = page?.selected_agent
    if (!isApiStatus(error, 503) || !agent || agent.id !== state.agentId) return false
    const canQueue = agent.can_queue_input ?? false
    const starting = isStarting(state, error)
    if (!state.conversation && !canQueue && !starting && !isDraining(error)) return false
    state.publish({ pending: false, error: null, starting })
    if (!state.conversation && (canQueue || isDraining(error))) {
      conversations.open({
        conversation_id: conversationId,
        messages: [],
        has_active_run: false,
        can_send: false,
        can_queue_input: canQueue,
      })
    }
    state.conversation?.client.connection(isDraining(error) ? 'updating' : 'reconnecting')
    fallback.start()
    return true
  }

  async function failed(error: unknown, requestedId: string | null): Promise<void> {
    if (showUnavailable(error)) return
    if (!isAccessRefused(error)) {
      const lastChoice = state.getSnapshot().page?.selected_agent?.id
      // The service cannot choose now, and its last choice is on the screen already.
      if (state.agentId === null && lastChoice) return select(lastChoice, { keepScreens: true })
      if (state.conversation) {
        refreshFailed(state)
        state.publish({ pending: false })
      } else state.publish({ pending: false, error: refusalText(error, unreadable) })
      if (state.agentId !== null) fallback.start()
      return
    }
    const refusedId = requestedId ?? state.agentId
    if (refusedId !== null) return refused(refusedId, error)
    // The whole workspace is refused.
    state.publish({ ...closeConversation(state), page: null, data: null, error: refusalText(error, unreadable) })
    void detachCache(state)
  }

  const select: WorkspaceController['selectAgent'] = async (requestedId = null, options = {}) => {
    const { keepCreationOpen = false, keepScreens = false, recordHistory = true, seeksRequest = false } = options
    const { organizationId, page: shown, conversationId: shownConversation, creating } = state.getSnapshot()
    const { cache } = state
    if (!cache || organizationId === null) return
    const conversationId =
      options.conversationId ??
      (requestedId === null ? undefined : cache.selections.get(requestedId)?.conversationId) ??
      mainConversation
    const isShown = requestedId !== null && requestedId === state.agentId && shown?.selected_agent?.id === requestedId
    const reusedPage = isShown && conversationId !== shownConversation ? shown : null

    if (requestedId !== null && recordHistory) history.remember(requestedId, conversationId)
    const centre = {
      ...closedScreens,
      creating: creating && keepCreationOpen,
      localAgentId: null,
      localCreation: false,
      hostedCodex: null,
      seeksRequest,
    }
    let selection = enter(requestedId, conversationId, reusedPage, keepScreens ? {} : centre)
    if (requestedId !== null) saveQuietly(cache.saveSelection(requestedId, conversationId), 'Selection')

    try {
      const page = reusedPage ?? (await readPage(organizationId, requestedId))
      if (state.selection !== selection) return
      const agentId = page.selected_agent?.id ?? requestedId
      if (agentId !== null && agentId !== state.agentId) {
        // The service has chosen. Its agent has a draft too, which typing must not replace.
        selection = enter(agentId, conversationId, page)
        if (recordHistory) history.remember(agentId, conversationId)
      }
      if (requestedId === null) {
        saveQuietly(cache.saveSelection(agentId, conversationId), 'Selection')
        saveQuietly(cache.savePage(rosterPage, page), 'Agents')
      }
      if (agentId !== null && !reusedPage) saveQuietly(cache.savePage(agentId, page), 'Agent')
      state.publish({ page, pending: false })
      if (!page.selected_agent || agentId === null) {
        const draft = currentDraft(state)
        const closed = closeConversation(state)
        // The agent stays selected, and so does the message that may still wait in its draft.
        takeDraft(draft)
        state.publish(closed)
        return
      }

      const cached = cache.conversations.get(conversationKey(agentId, conversationId))?.value.run
      const settled = carrySettledRun(state.accepted?.receipt.run_id, cached)
      const arrivals = state.conversation?.client.arrivals()
      const read = await api.conversations.read({ organizationId, agentId, conversationId, runId: settled.runId })
      if (state.selection !== selection) return
      conversations.show(settled.keep(read), arrivals)
      fallback.start()
    } catch (error) {
      if (state.selection === selection) await failed(error, requestedId)
    }
  }
  return (agentId, options) => (state.selecting = select(agentId, options))
}
