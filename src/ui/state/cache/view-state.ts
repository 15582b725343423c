import { workspaceViewKey } from '#shared/keys.ts'
import type { JsonObject } from '#shared/checks.ts'
import { addBrowserRecent } from './browser-recents.ts'
import type { CacheContext } from './context.ts'
import type { Generations } from './generations.ts'
import type { LocalCollections } from './local-collections.ts'
import type { RemoteBrowserTab } from './rows.ts'
import type { WorkspaceCache } from './types.ts'

const maxActivityRows = 3

type ViewOperations = Pick<
  WorkspaceCache,
  | 'saveWorkspace'
  | 'saveActivityThreads'
  | 'saveActivityPullRequests'
  | 'clearActivityPullRequests'
  | 'clearActivity'
  | 'computeStore'
  | 'recordBrowserVisit'
  | 'saveRemoteBrowserTabs'
>

/** Known tabs keep their places; new ones follow. */
export function orderRemoteTabs(
  stored: readonly RemoteBrowserTab[],
  tabs: readonly RemoteBrowserTab[],
): RemoteBrowserTab[] {
  const places = new Map(stored.map(({ targetId }, index) => [targetId, index]))
  return tabs.toSorted((a, b) => (places.get(a.targetId) ?? Infinity) - (places.get(b.targetId) ?? Infinity) || 0)
}

const isSameTabs = (stored: readonly RemoteBrowserTab[], tabs: readonly RemoteBrowserTab[]): boolean =>
  stored.length === tabs.length &&
  tabs.every(({ targetId, title }, index) => targetId === stored[index]!.targetId && title === stored[index]!.title)

/** How the person left the panels of each agent, and what was last seen in them. */
export function createViewState(
  context: CacheContext,
  activities: Generations,
  local: LocalCollections,
): ViewOperations {
  const isActivityCurrent = (agentId: string, generation: number) => () => activities.of(agentId) === generation

  async function clearActivityPullRequests(agentId: string, generation = activities.of(agentId)): Promise<void> {
    if (context.isDisposed() || activities.of(agentId) !== generation) return
    activities.raise(agentId)
    await local.activityPullRequests.remove(agentId)
  }

  return {
    clearActivityPullRequests,

    async saveWorkspace(agentId, patch, generation, conversationId) {
      const isCurrent = context.guard(agentId, generation)
      if (!isCurrent()) return
      await local.workspaces.ready()
      const id = workspaceViewKey(agentId, conversationId)
      const value = { ...local.workspaces.collection.get(id)?.value, ...patch }
      await local.workspaces.save({ id, agentId, value }, isCurrent)
    },

    async saveActivityThreads(agentId, { conversationId, unavailable, rows }, generation) {
      const isCurrent = context.guard(agentId, generation)
      if (unavailable || !isCurrent()) return
      await local.activityThreads.ready()
      const id = workspaceViewKey(agentId, conversationId)
      const kept = rows.slice(0, maxActivityRows) as JsonObject[]
      if (JSON.stringify(kept) === JSON.stringify(local.activityThreads.collection.get(id)?.rows)) return
      await local.activityThreads.save({ id, agentId, rows: kept }, isCurrent)
    },

    saveActivityPullRequests: (agentId, page, generation) =>
      local.activityPullRequests.save({ id: agentId, page }, isActivityCurrent(agentId, generation)),

    async clearActivity(agentId) {
      if (context.isDisposed()) return
      await local.activityThreads.removeWhere((row) => row.agentId === agentId)
      await clearActivityPullRequests(agentId)
    },

    computeStore(agentId) {
      const isCurrent = context.guard(agentId)
      const row = () => local.computeViews.collection.get(agentId)
      const save = async (fields: { creation: object | null } | { choices: object }) => {
        if (context.isDisposed()) return
        if (!isCurrent()) throw new Error('Agent access changed')
        await local.computeViews.save({ id: agentId, ...fields }, isCurrent)
      }
      return {
        read: () => (row()?.creation as JsonObject | undefined) ?? null,
        readChoices: () => (row()?.choices as JsonObject | undefined) ?? null,
        write: (creation) => save({ creation }),
        writeChoices: (choices) => save({ choices }),
      }
    },

    async recordBrowserVisit(scope, generation, visit) {
      const isCurrent = context.guard(scope, generation)
      if (!isCurrent()) return
      await local.browserRecents.ready()
      const before = local.browserRecents.collection.get(scope)?.entries ?? []
      const entries = addBrowserRecent(before, visit, Date.now())
      if (entries !== before) await local.browserRecents.save({ id: scope, entries }, isCurrent)
    },

    async saveRemoteBrowserTabs(agentId, generation, tabs) {
      const isCurrent = context.guard(agentId, generation)
      if (!isCurrent()) return
      await local.remoteBrowserTabs.ready()
      const before = local.remoteBrowserTabs.collection.get(agentId)?.tabs ?? []
      const ordered = orderRemoteTabs(before, tabs)
      if (!isSameTabs(before, ordered)) await local.remoteBrowserTabs.save({ id: agentId, tabs: ordered }, isCurrent)
    },
  }
}
