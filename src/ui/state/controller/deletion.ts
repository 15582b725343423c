import { isApiStatus, isConflict, isRefusal } from '#shared/api-error.ts'
import { singleFlight } from '#shared/single-flight.ts'
import type { WorkspaceCache } from '../cache/types.ts'
import { closeConversation } from './close-conversation.ts'
import type { ControllerState } from './state.ts'
import type { WorkspaceController } from './types.ts'

/** What is left to do in the cache after agents were deleted. */
interface Deletions {
  readonly cache: WorkspaceCache
  readonly agentIds: Set<string>
  /** The saved selection still names a deleted agent. */
  isSelectionStale: boolean
  readonly cleanUp: () => Promise<void>
}

type DeletionOperations = Pick<WorkspaceController, 'deleteAgent' | 'retryDeletionCleanup'>

export function createDeletion(
  state: ControllerState,
  selectAgent: WorkspaceController['selectAgent'],
): DeletionOperations {
  let deletions: Deletions | null = null

  const isCurrent = ({ cache }: Pick<Deletions, 'cache'>): boolean => state.cache === cache && !cache.disposed

  /** For a deletion that was not answered. When the agents cannot be read either, nobody knows. */
  async function isGone(cache: WorkspaceCache, agentId: string): Promise<boolean> {
    await cache.agents.utils.refetch()
    return isCurrent({ cache }) && !cache.agents.has(agentId)
  }

  async function clearCachedData(pending: Deletions): Promise<void> {
    const { cache, agentIds } = pending
    while ((agentIds.size > 0 || pending.isSelectionStale) && isCurrent(pending)) {
      if (pending.isSelectionStale) {
        pending.isSelectionStale = false
        try {
          await cache.saveSelection(state.agentId, state.getSnapshot().conversationId)
        } catch (error) {
          pending.isSelectionStale = true
          throw error
        }
      }
      const handled = [...agentIds]
      for (const agentId of handled) await cache.discardDeletedAgent(agentId)
      await cache.agents.utils.refetch({ throwOnError: true })
      for (const agentId of handled) agentIds.delete(agentId)
      if (state.agentId === null && isCurrent(pending)) await selectAgent(null, { keepScreens: true })
    }
  }

  async function cleanUp(pending: Deletions): Promise<void> {
    state.publish({ deletionCleanupError: null, deletionCleanupPending: true })
    let deletionCleanupError: string | null = null
    try {
      await clearCachedData(pending)
    } catch (error) {
      console.warn('A deleted agent is still cached', error)
      deletionCleanupError = 'Agent deleted, but its cached data could not be cleared. Retry cleanup.'
    }
    if (isCurrent(pending)) state.publish({ deletionCleanupPending: false, deletionCleanupError })
  }

  function deletionsOf(cache: WorkspaceCache): Deletions {
    if (deletions?.cache === cache) return deletions
    const created: Deletions = {
      cache,
      agentIds: new Set(),
      isSelectionStale: false,
      cleanUp: singleFlight(() => cleanUp(created)),
    }
    deletions = created
    return created
  }

  async function retryDeletionCleanup(): Promise<void> {
    if (deletions && isCurrent(deletions)) await deletions.cleanUp()
  }

  return {
    retryDeletionCleanup,
    async deleteAgent(agentId, expectedVersion) {
      const { cache } = state
      const { organizationId } = state.getSnapshot()
      if (!cache || organizationId === null) throw new Error('Sign in before deleting an agent.')
      try {
        await state.api.agents.delete({ organizationId, agentId, expectedVersion })
      } catch (error) {
        // The agent has changed: its new version is read, so that the person's next answer concerns it as it is now.
        if (isConflict(error) && isCurrent({ cache })) {
          if (state.agentId === agentId) await selectAgent(agentId, { keepScreens: true })
          await cache.agents.utils.refetch()
        }
        // It may have counted although its answer was lost, now or at an earlier try, or somebody else was faster.
        const isDeleted = isRefusal(error) ? isApiStatus(error, 404) : await isGone(cache, agentId)
        if (!isDeleted) throw error
      }
      if (!isCurrent({ cache })) return
      state.history.forget(agentId)
      const pending = deletionsOf(cache)
      pending.agentIds.add(agentId)
      if (state.agentId === agentId) {
        state.selection++
        state.agentId = null
        pending.isSelectionStale = true
        state.publish({ ...closeConversation(state), page: null, text: '', attachments: [], error: null })
      } else state.publish()
      await retryDeletionCleanup()
    },
  }
}
