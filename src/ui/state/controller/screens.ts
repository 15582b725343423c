import { errorText } from '#shared/api-error.ts'
import { mainConversation } from '#shared/keys.ts'
import { closedScreens } from './snapshot.ts'
import type { ControllerState } from './state.ts'
import type { WorkspaceController, WorkspaceSnapshot } from './types.ts'

type ScreenOperations = Pick<
  WorkspaceController,
  | 'endRequestSearch'
  | 'setConversationObscured'
  | 'selectLocalAgent'
  | 'forgetLocalAgent'
  | 'showHostedCodex'
  | 'showCreation'
  | 'setLocalCreation'
  | 'closeCreation'
  | 'setStoreOpen'
  | 'setMissionControlOpen'
  | 'setAppsOpen'
>

/** What fills the centre of the window in place of the agent's conversation. */
export function createScreens(state: ControllerState): ScreenOperations {
  function show(patch: Partial<WorkspaceSnapshot>): void {
    state.publish(patch)
    state.sync?.viewChanged()
  }

  /** The agent that was being created is there, so the next creation starts anew. */
  async function resetFinishedCreation(): Promise<void> {
    const { cache } = state
    const createdAgentId = cache?.creationDrafts.get('new')?.createdAgentId
    if (!cache || !createdAgentId || createdAgentId !== state.agentId) return
    try {
      await cache.saveCreationDraft({ id: 'new', name: '', operation: null, createdAgentId: null })
    } catch (error) {
      if (state.cache === cache) state.publish({ error: errorText(error, 'Could not reset creation.') })
    }
  }

  return {
    endRequestSearch: () => state.publish({ seeksRequest: false }),
    setConversationObscured(isObscured) {
      if (state.isObscured === isObscured) return
      state.isObscured = isObscured
      state.sync?.viewChanged()
    },
    selectLocalAgent(agentId, recordHistory = true) {
      if (!state.getSnapshot().localAgentsEnabled) return
      if (recordHistory) state.history.remember(agentId, mainConversation, 'local')
      show({ ...closedScreens, localAgentId: agentId, creating: false, localCreation: false })
    },
    forgetLocalAgent(agentId) {
      state.history.forget(agentId, 'local')
      show(state.getSnapshot().localAgentId === agentId ? { localAgentId: null } : {})
    },
    showHostedCodex(agentId, descriptor) {
      const { localAgentsEnabled, conversationId } = state.getSnapshot()
      if (!localAgentsEnabled || agentId !== state.agentId) return
      show({ hostedCodex: descriptor ? { ...descriptor, orletId: agentId, conversationId } : null })
    },
    showCreation(local = false) {
      void resetFinishedCreation()
      show({ ...closedScreens, creating: true, localCreation: local && state.getSnapshot().localAgentsEnabled })
    },
    setLocalCreation(local) {
      const { creating, localAgentsEnabled } = state.getSnapshot()
      if (creating) state.publish({ localCreation: local && localAgentsEnabled })
    },
    closeCreation: () => show({ creating: false, localCreation: false }),
    setStoreOpen: (open) => show(open ? { ...closedScreens, storeOpen: true } : { storeOpen: false }),
    setMissionControlOpen: (open) =>
      show(
        open
          ? { ...closedScreens, missionControlOpen: true, creating: false, localCreation: false }
          : { missionControlOpen: false },
      ),
    setAppsOpen: (open) =>
      show(open ? { ...closedScreens, appsOpen: true, creating: false, localCreation: false } : { appsOpen: false }),
  }
}
