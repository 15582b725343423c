import type { AgentDetail, AgentSettings } from '../api/records.ts'
import type { CacheContext } from './context.ts'
import type { Drafts } from './drafts.ts'
import type { InspectorRows } from './inspector.ts'
import type { LocalCollections } from './local-collections.ts'
import type { ServerRows } from './server-collection.ts'
import type { AgentRow, ValueRow } from './rows.ts'
import type { AvatarCache, WorkspaceCache } from './types.ts'

/** The collections that mirror one agent. */
export interface AgentCollections {
  readonly detail: ServerRows<AgentDetail>
  readonly settings: ServerRows<ValueRow<AgentSettings>>
  readonly inspector: InspectorRows
}

interface Collaborators {
  readonly context: CacheContext
  readonly local: LocalCollections
  readonly drafts: Drafts
  readonly agents: ServerRows<AgentRow>
  readonly avatars: AvatarCache
  /** Gives the agent's collections for the last time; whoever asks later gets new ones. */
  takeCollections(agentId: string): AgentCollections
  clearActivity(agentId: string): Promise<void>
}

export function createForgetAgent({
  context,
  local,
  drafts,
  agents,
  avatars,
  takeCollections,
  clearActivity,
}: Collaborators): Pick<WorkspaceCache, 'forgetAgent' | 'discardDeletedAgent'> {
  const { organizationId, queryClient, views } = context

  async function forgetAgent(agentId: string): Promise<void> {
    views.raise(agentId)
    drafts.forget(agentId)
    const { detail, settings, inspector } = takeCollections(agentId)
    queryClient.removeQueries({ queryKey: ['message-image', organizationId, agentId] })
    queryClient.removeQueries({ queryKey: ['page', organizationId, agentId], exact: true })

    const isOfAgent = (row: { readonly agentId: string | null }) => row.agentId === agentId
    const keepCreation = async () => {
      if (local.computeViews.collection.has(agentId)) await local.computeViews.save({ id: agentId, choices: null })
    }
    // Nothing can be opened any more of an agent that was being created, so the next creation starts anew.
    const resetCreation = async () => {
      if (local.creationDrafts.collection.get('new')?.createdAgentId !== agentId) return
      await local.creationDrafts.save({ id: 'new', name: '', operation: null, createdAgentId: null })
    }
    await Promise.all([
      detail.forget(),
      settings.forget(),
      inspector.forget(),
      avatars.forget(agentId),
      clearActivity(agentId),
      keepCreation(),
      resetCreation(),
      local.browserRecents.remove(agentId),
      local.remoteBrowserTabs.remove(agentId),
      local.activity.remove(agentId),
      local.workspaces.removeWhere(isOfAgent),
      // The page without an agent shows the one that the service chose last.
      local.pages.removeWhere(({ id, value }) => id === agentId || value.selected_agent?.id === agentId),
      local.conversations.removeWhere(isOfAgent),
      local.selections.remove(agentId),
    ])
  }

  return {
    forgetAgent,
    async discardDeletedAgent(agentId) {
      agents.write((rows) => rows.filter(({ id }) => id !== agentId))
      await forgetAgent(agentId)
      await Promise.all([
        local.computeViews.remove(agentId),
        local.conversations.removeWhere((row) => row.agentId === agentId),
        local.drafts.removeWhere((row) => row.agentId === agentId),
        local.instructionsDrafts.remove(agentId),
      ])
    },
  }
}
