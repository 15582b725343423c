import { QueryClient } from '@tanstack/query-core'
import { lossCollection } from '#shared/cache-protocol.ts'
import { conversationKey, mainConversation } from '#shared/keys.ts'
import { keepBeyondWindow, type KeptValues } from '#ui/base/common/kept-state.ts'
import type { ApiClient } from '../api/api-client.ts'
import { cacheableConversation } from '../conversation/cached-record.ts'
import { createAgentDetail, createAgentSettings } from './agent-detail.ts'
import type { CacheContext } from './context.ts'
import { createDeviceGrants, createDeviceRegistry } from './devices.ts'
import { createDraftSenders } from './draft-senders.ts'
import { createDrafts } from './drafts.ts'
import { type AgentCollections, createForgetAgent } from './forget-agent.ts'
import { createGenerations } from './generations.ts'
import { createAvatars } from './images.ts'
import { createInspector } from './inspector.ts'
import { openLastView, schemaVersion } from './local-tables.ts'
import { createLocalCollections } from './local-collections.ts'
import { createRoster } from './roster.ts'
import { createStore } from './store.ts'
import { createTeamAppIcon, createTeamApps } from './team-apps.ts'
import type { ImageRow, TeamAppsValue, UnfinishedRow, ValueRow } from './rows.ts'
import type {
  CachePersistence,
  DeviceGrants,
  DeviceRegistry,
  ServerCollection,
  SettingsCollection,
  WorkspaceCache,
} from './types.ts'
import { createViewState } from './view-state.ts'
import { createWarm } from './warm.ts'

const createQueryClient = () =>
  new QueryClient({
    defaultOptions: {
      queries: {
        retry: false,
        gcTime: Infinity,
        staleTime: 30_000,
        // Without a network the core says so at once. A paused query would say nothing.
        networkMode: 'always',
        refetchOnReconnect: true,
      },
    },
  })

/** By then others have answered or deleted what most of it belongs to. */
const longestUnfinishedMs = 180 * 24 * 60 * 60 * 1000

export interface WorkspaceCacheOptions {
  readonly api: ApiClient
  readonly organizationId: string
  /** Where the rows outlive the page; without it they do not. */
  readonly persistence?: CachePersistence | undefined
}

export function createWorkspaceCache({ api, organizationId, persistence }: WorkspaceCacheOptions): WorkspaceCache {
  const queryClient = createQueryClient()
  queryClient.mount()
  const views = createGenerations()
  const activities = createGenerations()
  const ends: (() => Promise<void>)[] = []
  let isStarted = false
  let isDisposed = false

  const context: CacheContext = {
    api,
    organizationId,
    queryClient,
    persistence,
    views,
    isDisposed: () => isDisposed,
    guard:
      (agentId, generation = views.of(agentId)) =>
      () =>
        !isDisposed && views.of(agentId) === generation,
    onDispose: (end) => void ends.push(end),
  }

  const local = createLocalCollections(context)
  /** Whether what was begun here stays. A full disk may not let it go, and what was sent would be there again. */
  const stays = new Map<string, boolean>()
  // What cannot be stored stays for as long as the page is there.
  const unfinished: KeptValues = {
    get: (id) => (stays.get(id) === false ? undefined : local.unfinished.collection.get(id)?.value),
    set(id, value) {
      stays.set(id, true)
      local.unfinished.save({ id, value, changedAt: Date.now() }).catch(() => undefined)
    },
    delete(id) {
      // What was left before and could not be read yet has been seen by nobody.
      if (!stays.get(id) && !local.unfinished.collection.has(id)) return
      stays.set(id, false)
      local.unfinished.remove(id).catch(() => undefined)
    },
  }
  keepBeyondWindow(queryClient, unfinished)
  const drafts = createDrafts(context, local.drafts)
  const viewState = createViewState(context, activities, local)
  const { agents, roster, start, moveAgent } = createRoster(context, local.activity)
  const avatars = createAvatars(context, local.avatarKeys)

  const collectionsOf = new Map<string, AgentCollections>()
  const ofAgent = (agentId: string): AgentCollections =>
    collectionsOf.getOrInsertComputed(agentId, () => ({
      detail: createAgentDetail(context, agentId, local.pages, agents.collection),
      settings: createAgentSettings(context, agentId),
      inspector: createInspector(context, agentId),
    }))

  let registry: DeviceRegistry | undefined
  let store: ReturnType<WorkspaceCache['store']> | undefined
  const grants = new Map<string, DeviceGrants>()
  const teamApps = new Map<string | null, ServerCollection<ValueRow<TeamAppsValue>>>()
  const icons = new Map<string, ServerCollection<ImageRow>>()

  async function showLastView(): Promise<void> {
    if (isStarted) return
    await openLastView(async (table, ids) => {
      if (table === 'agents') return agents.restored()
      await (ids ? local[table].open(ids) : local[table].ready())
      return local[table].collection.toArray
    })
    if (isDisposed || isStarted) return
    isStarted = true
    start()
  }

  return {
    queryClient,
    get disposed() {
      return isDisposed
    },
    pages: local.pages.collection,
    conversations: local.conversations.collection,
    accounts: local.accounts.collection,
    selections: local.selections.collection,
    drafts: local.drafts.collection,
    activity: local.activity.collection,
    preferences: local.preferences.collection,
    creationDrafts: local.creationDrafts.collection,
    workspaces: local.workspaces.collection,
    activityThreads: local.activityThreads.collection,
    activityPullRequests: local.activityPullRequests.collection,
    instructionsDrafts: local.instructionsDrafts.collection,
    storeDrafts: local.storeDrafts.collection,
    unfinished,
    panelWidths: local.panelWidths.collection,
    browserRecents: local.browserRecents.collection,
    remoteBrowserTabs: local.remoteBrowserTabs.collection,

    showLastView,
    async hydrate() {
      await showLastView()
      const since = Date.now() - longestUnfinishedMs
      const isCurrent = ({ changedAt }: UnfinishedRow) => changedAt > since
      // Forms that show them may open soon. What cannot be removed now, as on a full disk, goes at a later start.
      const begun = local.unfinished.removeWhere((row) => !isCurrent(row)).catch(() => undefined)
      await Promise.all([begun, local.pages.ready(), local.conversations.ready()])
    },

    readDrafts: local.drafts.ready,
    async takeLoss() {
      const losses = await persistence?.load(lossCollection, schemaVersion, 'sync-absent')
      if (!losses?.length) return false
      await persistence!.write(lossCollection, schemaVersion, { replace: true })
      return true
    },

    viewGeneration: views.of,
    activityGeneration: activities.of,
    ...viewState,

    savePage: (id, page, generation) => local.pages.save({ id, value: page }, context.guard(id, generation)),
    async saveConversation(agentId, record, generation) {
      const value = cacheableConversation(record)
      if (!value) return
      const row = { id: conversationKey(agentId, record.conversation_id), agentId, value, observedAt: Date.now() }
      await local.conversations.save(row, context.guard(agentId, generation))
    },
    async saveHistoryMarker(agentId, marker) {
      const id = conversationKey(agentId)
      if (local.conversations.collection.has(id)) await local.conversations.save({ id, marker })
    },
    saveAccount: (me) => local.accounts.save({ id: 'me', value: me }),
    async saveSelection(agentId, conversationId = mainConversation) {
      const last = local.selections.save({ id: 'workspace', agentId, conversationId })
      if (agentId === null) return last
      const draftId = conversationKey(agentId, conversationId)
      // Both at once: a later selection must not be overtaken by the rest of this one.
      const ofAgent = local.selections.save({ id: agentId, agentId, conversationId, draftId }, context.guard(agentId))
      await Promise.all([last, ofAgent])
    },
    saveActivity: (row, generation) => local.activity.save(row, context.guard(row.id, generation)),
    savePreferences: (notificationsEnabled) => local.preferences.save({ id: 'desktop', notificationsEnabled }),
    saveCreationDraft: (row) => local.creationDrafts.save(row),
    saveInstructionsDraft: (agentId, text, expectedVersion) =>
      local.instructionsDrafts.save({ id: agentId, text, expectedVersion }),
    clearInstructionsDraft: (agentId) => local.instructionsDrafts.remove(agentId),
    saveStoreDraft: (value) => local.storeDrafts.save({ id: 'mcp', value }),
    clearStoreDraft: () => local.storeDrafts.remove('mcp'),
    savePanelWidth: (name, width) => local.panelWidths.save({ id: 'desktop', [name]: width ?? null }),

    saveDraft: drafts.saveDraft,
    getDraft: drafts.getDraft,
    subscribeDraftAttachments: drafts.subscribeDraftAttachments,
    draftSenders: createDraftSenders(),
    retainFirstMessage: drafts.retainFirstMessage,
    localThreadDraft: drafts.localThreadDraft,
    controlMessageThread: ({ agent_id, thread }) =>
      api.localThread({ organizationId, agentId: agent_id, threadId: thread.id }),

    agents: agents.collection,
    roster,
    moveAgent,
    detail: (agentId) => ofAgent(agentId).detail.collection,
    settings: (agentId) => ofAgent(agentId).settings.collection as unknown as SettingsCollection,
    inspector: (agentId) => ofAgent(agentId).inspector,
    warm: createWarm(context, local, agents.collection),
    devices: () => (registry ??= createDeviceRegistry(context)),
    deviceGrants: (deviceId) => grants.getOrInsertComputed(deviceId, () => createDeviceGrants(context, deviceId)),
    store: () => (store ??= createStore(context)),
    avatars,
    teamApps: (cursor) => teamApps.getOrInsertComputed(cursor ?? null, () => createTeamApps(context, cursor)),
    teamAppIcon: (siteId, iconUrl) =>
      icons.getOrInsertComputed(iconUrl, () => createTeamAppIcon(context, siteId, iconUrl)),

    ...createForgetAgent({
      context,
      local,
      drafts,
      agents,
      avatars,
      clearActivity: viewState.clearActivity,
      takeCollections(agentId) {
        const taken = ofAgent(agentId)
        collectionsOf.delete(agentId)
        return taken
      },
    }),

    async dispose() {
      if (isDisposed) return
      isDisposed = true
      drafts.close()
      queryClient.unmount()
      queryClient.clear()
      await Promise.allSettled(ends.map((end) => end()))
    },
  }
}
