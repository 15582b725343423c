import { errorText, isApiStatus } from '#shared/api-error.ts'
import { systemClock } from '#shared/clock.ts'
import { mainConversation } from '#shared/keys.ts'
import { createApiClient } from '../api/api-client.ts'
import { joinParagraphs } from '../conversation/messages.ts'
import { createAgentServices } from './agent-services.ts'
import { closeConversation } from './close-conversation.ts'
import { createComposer, isComposerLocked } from './composer.ts'
import { createDeletion } from './deletion.ts'
import { detachCache } from './detach-cache.ts'
import { createFallbackRefresh } from './fallback-refresh.ts'
import { loseAgent, type RefuseAgent } from './lose-agent.ts'
import { createNavigationLinkHandler } from './navigation-links.ts'
import { createConversationOpener } from './open-conversation.ts'
import { createPlanActions } from './plan-actions.ts'
import { accessLost, isAccessRefused } from './refresh-rules.ts'
import { createScreens } from './screens.ts'
import { createSelection } from './selection.ts'
import { createSend } from './send.ts'
import { createSessionFollower } from './session.ts'
import { closedScreens } from './snapshot.ts'
import { createControllerState, type WorkspaceBridge } from './state.ts'
import type { WorkspaceController, WorkspaceControllerOptions } from './types.ts'
import type { HistoryStep } from './view-history.ts'

/** The one holder of the page's state. It does nothing before `start`. */
export function createWorkspaceController(
  bridge: WorkspaceBridge,
  options: WorkspaceControllerOptions = {},
): WorkspaceController {
  const api = createApiClient(bridge)
  const deliveryClock = options.deliveryRuntime ?? systemClock
  const { state, access } = createControllerState({ bridge, api, options, deliveryClock })

  const { storeWaiting, ...composer } = createComposer(state)
  const send = createSend(state, composer.flushDraft, composer.setText)
  /** The thread that was opened again after a refusal. The next one is believed, or this might go on for ever. */
  let reopened: string | null = null
  const refused: RefuseAgent = async (agentId, refusal) => {
    const { conversationId, organizationId } = state.getSnapshot()
    const isOfAgent = isApiStatus(refusal, 401) || isApiStatus(refusal, 403)
    if (conversationId === mainConversation || isOfAgent) return loseAgent(state, agentId, refusal)
    const { selection } = state
    // The service may have missed the thread for a moment only.
    const isGone =
      reopened === conversationId ||
      (await api.conversations
        .read({ organizationId: organizationId!, agentId, conversationId })
        .then(() => false, isAccessRefused))
    if (state.selection !== selection) return
    reopened = isGone ? null : conversationId
    // The main conversation tells whether the agent is gone too, and gets what was written in the thread. No new visit,
    // or going back would end here.
    const shown = isGone ? mainConversation : conversationId
    await selectAgent(agentId, { conversationId: shown, recordHistory: false, keepScreens: true })
  }
  // The first view does without it.
  const loadOlder = async () => (await import('./older-messages.ts')).loadOlder(state)
  const conversations = createConversationOpener(state, send, refused, loadOlder)
  const fallback = createFallbackRefresh(state, conversations, refused)
  const selectAgent = createSelection(state, conversations, fallback, refused)
  const screens = createScreens(state)
  const links = createNavigationLinkHandler({
    bridge,
    ready: () => state.cache !== null && state.getSnapshot().organizationId !== null,
    organizationId: () => state.getSnapshot().organizationId,
    owner: () => state.cache,
    sessionGeneration: () => state.getSnapshot().session.navigationGeneration,
    select: (agentId) => visitAgent(agentId, { conversationId: mainConversation }),
    // A Local agent would hide why.
    failed: (error) =>
      state.publish({ ...closedScreens, creating: false, localCreation: false, localAgentId: null, error }),
  })
  const applySession = createSessionFollower(state, selectAgent, links)
  let stopListening = (): void => undefined

  async function startLinks(): Promise<void> {
    try {
      await links.start()
    } catch (error) {
      state.publish({ error: errorText(error, 'Could not open the conversation link.') })
    }
  }

  async function travel(step: HistoryStep): Promise<void> {
    const visit = state.history.move(step)
    if (visit?.kind === 'local') screens.selectLocalAgent(visit.agentId, false)
    else if (visit) await selectAgent(visit.agentId, { conversationId: visit.conversationId, recordHistory: false })
  }

  /** Whoever may not see the agent returns to where they were, and reads why. */
  const visitAgent: WorkspaceController['selectAgent'] = async (agentId, options) => {
    const isMove = agentId != null && agentId !== state.agentId
    await selectAgent(agentId, options)
    const isRefused = state.agentId === null && state.getSnapshot().error === accessLost
    if (!isMove || !isRefused || !state.history.canMove(-1)) return
    const returned = travel(-1)
    // A Local agent would hide it.
    state.publish({ localAgentId: null, error: accessLost })
    await returned
  }

  return {
    ...access,
    ...composer,
    ...screens,
    ...createDeletion(state, selectAgent),
    ...createPlanActions(state, fallback.refresh),
    ...createAgentServices(state),
    send,
    selectAgent: visitAgent,
    refresh: fallback.refresh,
    loadOlder,
    goBack: () => void travel(-1),
    goForward: () => void travel(1),
    conversationClient: () => state.conversation?.client ?? null,
    refreshUsage: () => void state.conversation?.usage.refresh(),
    closeUsage: () => state.conversation?.usage.close(),
    signIn: () => bridge.signIn(),
    signUp: () => (bridge.signUp ?? bridge.signIn)(),
    async signOut() {
      // Afterwards nobody can write to the cache.
      await storeWaiting()
      await bridge.signOut()
    },

    async start() {
      void startLinks()
      stopListening = bridge.onSession((session) => void applySession(session))
      const { session } = state
      const status = await bridge.status()
      if (state.session === session) await applySession(status)
    },

    async dispose() {
      void storeWaiting()
      state.selection++
      state.session++
      closeConversation(state)
      state.isDisposed = true
      stopListening()
      links.dispose()
      await detachCache(state)
    },

    async selectConversation(conversationId, result) {
      const { agentId } = state
      if (agentId !== null) await selectAgent(agentId, { conversationId })
      const { conversationId: openId, error } = state.getSnapshot()
      if (agentId === null || state.agentId !== agentId || openId !== conversationId || !state.conversation) {
        throw new Error(error ?? 'Conversation could not be opened. Retry when connected.')
      }
      if (result === undefined) return
      if (isComposerLocked(state)) {
        const refusal = 'Finish confirming the pending message before bringing a result into this thread.'
        state.publish({ error: refusal })
        throw new Error(refusal)
      }
      composer.setComposer(agentId, (values) => ({ ...values, text: joinParagraphs([values.text, result]) }))
    },
  }
}
