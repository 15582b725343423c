import type { QueryClient } from '@tanstack/query-core'
import type { CacheMode } from '#shared/cache-protocol.ts'
import type { JsonObject } from '#shared/checks.ts'
import type { ReadableStore } from '#shared/snapshot-store.ts'
import type { KeptValues } from '#ui/base/common/kept-state.ts'
import type { ApiClient, RosterPlacement } from '../api/api-client.ts'
import type {
  AgentSessionPolicy,
  DeliveryPolicy,
  Device,
  DeviceGrant,
  HeldControlMessagesPage,
  ProjectVisibility,
} from '../api/device-records.ts'
import type {
  ActivityMarker,
  AgentDetail,
  AgentSettings,
  AgentsPage,
  AppConnectionsPage,
  LibraryPage,
  Me,
  RepositoriesValue,
  RoutinesPage,
  SkillsValue,
} from '../api/records.ts'
import type { ConversationRecord } from '../conversation/types.ts'
import type {
  ActivityPullRequestsRow,
  ActivityRow,
  ActivityThreadsRow,
  AgentRow,
  BrowserRecentsRow,
  ConversationRow,
  CreationDraftRow,
  DeviceGrantsPage,
  DraftRecord,
  ImageRow,
  InstructionsDraftRow,
  LocalThreadDraft,
  PageRow,
  PanelName,
  PanelWidthsRow,
  PreferencesRow,
  RemoteBrowserTab,
  RemoteBrowserTabsRow,
  RosterRow,
  Row,
  SelectionRow,
  TeamAppsValue,
  ValueRow,
  WorkspaceView,
  WorkspaceViewRow,
} from './rows.ts'
import type { DraftSenders } from './draft-senders.ts'

/* What the collections offer */

export interface RowChange<T> {
  readonly type: 'insert' | 'update' | 'delete'
  readonly key: string | number
  readonly value: T
  readonly previousValue?: T
}

export interface RowCollection<T extends Row> {
  readonly id: string
  readonly size: number
  readonly toArray: T[]
  /** `error`: nothing could be loaded. `failureReason`: the rows are older than the last failed reload. */
  readonly health: {
    readonly error: { readonly cause: unknown } | null
    readonly failureReason: { readonly cause: unknown } | null
  }
  /** Whether the first rows, or the fact that there are none, are known. */
  isReady(): boolean
  get(id: string): T | undefined
  has(id: string): boolean
  /** Loads the first rows; fails when there is nothing to show. */
  preload(): Promise<void>
  /** The first subscriber starts the collection. */
  subscribeChanges(
    listener: (changes: readonly RowChange<T>[]) => void,
    options: { readonly includeInitialState: false },
  ): { unsubscribe(): void }
  on(event: 'health:change', listener: () => void): () => void
}

/** Mirrors the service. */
export interface ServerCollection<T extends Row> extends RowCollection<T> {
  readonly utils: {
    /** A failure shows in `health`; with `throwOnError` it is also thrown. */
    refetch(options?: { throwOnError?: boolean }): Promise<unknown>
    readonly isFetching: boolean
    /** Takes rows away here, not at the service. */
    writeDelete(id: string): Promise<void>
  }
}

/** Where the rows of one scope are kept. What is written later arrives later. */
export interface CachePersistence {
  /** With `ids`, only these rows. */
  load(collection: string, version: number, mode: CacheMode, ids?: readonly string[]): Promise<readonly Row[]>
  write(
    collection: string,
    version: number,
    change: {
      readonly put?: readonly Row[]
      readonly remove?: readonly string[]
      /** Forgets every other row of the collection. */
      readonly replace?: boolean
    },
  ): Promise<void>
}

/* Groups of operations */

export interface LocalThreadDraftStore extends ReadableStore<{
  readonly draft: LocalThreadDraft
  readonly error: string | null
}> {
  update(change: (draft: LocalThreadDraft) => LocalThreadDraft): void
  /** Settles when every change so far is stored. */
  flush(): Promise<void>
  close(): Promise<void>
}

/** The place for an agent's new threads: the attempt under way, and the places last offered. */
export interface ComputeStore {
  read(): JsonObject | null
  readChoices(): JsonObject | null
  write(creation: object | null): Promise<void>
  writeChoices(choices: object): Promise<void>
}

export interface SettingsCollection extends ServerCollection<ValueRow<AgentSettings>> {
  /** Saves the changed instructions, provided that the settings are still at `expectedVersion`. */
  update(
    agentId: string,
    config: { readonly metadata: { readonly expectedVersion: string } },
    change: (draft: { value: { instructions: string } }) => void,
  ): { when(state: 'settled'): Promise<unknown> }
}

export interface Inspector {
  readonly library: ServerCollection<ValueRow<LibraryPage>>
  /** Null: the agent has no apps. */
  readonly integrations: ServerCollection<ValueRow<AppConnectionsPage | null>>
  readonly skills: ServerCollection<ValueRow<SkillsValue>>
  readonly repositories: ServerCollection<ValueRow<RepositoriesValue>>
  readonly routines: ServerCollection<ValueRow<RoutinesPage>>
  replaceRoutines(
    value: RoutinesPage | null | ((current: RoutinesPage | undefined) => RoutinesPage | null | undefined),
  ): Promise<void>
  restoreRepositories(): Promise<RepositoriesValue | undefined>
  /** Only the answer without a search is kept. */
  readRepositories(search: string | null | undefined, signal: AbortSignal): Promise<RepositoriesValue>
  updateRepositories(change: JsonObject): Promise<RepositoriesValue>
  updateIntegration(connectionId: string, enabled: boolean): Promise<void>
  updateSkill(name: string, enabled: boolean): Promise<void>
  /** Without a cursor all pages are read anew; with one, that page is added. */
  loadLibrary(cursor?: string | null): Promise<void>
  loadRoutines(cursor?: string | null): Promise<void>
}

export interface DeviceRegistry {
  /** One row, `registry`. Null: this member may not see computers. */
  readonly collection: ServerCollection<ValueRow<readonly Device[] | null>>
  controlSpawnPolicy(deviceId: string, policy: AgentSessionPolicy): Promise<void>
  controlDeliveryPolicy(deviceId: string, policy: DeliveryPolicy): Promise<void>
  projectVisibility(deviceId: string, value: ProjectVisibility): Promise<void>
  userBrowserAccess(deviceId: string, access: string): Promise<void>
  rename(deviceId: string, name: string): Promise<void>
  controlMessages(deviceId: string, cursor: string | null, signal?: AbortSignal): Promise<HeldControlMessagesPage>
  scheduledCheckIns(deviceId: string, enabled: boolean): Promise<void>
  retryControl(deviceId: string): Promise<void>
  remove(deviceId: string): Promise<void>
}

export type GrantedAccess = Pick<DeviceGrant, 'agent_id' | 'principal_id' | 'capabilities'>

export interface DeviceGrants {
  /** One row, `grants`. Null: this member may not see them. */
  readonly collection: ServerCollection<ValueRow<DeviceGrantsPage | null>>
  refresh(): Promise<void>
  /** Revises the existing grants where there are some. One after the other, and the first failure stops the rest. */
  save(...grants: readonly (GrantedAccess & { readonly existing?: DeviceGrant | undefined })[]): Promise<void>
  setAllAgentsAccess(enabled: boolean): Promise<void>
  revoke(grant: DeviceGrant): Promise<void>
}

export interface AvatarCache {
  /** One row, `image`; none when the picture cannot be shown. */
  image(agentId: string, digest: string, variant?: string): ServerCollection<ImageRow>
  forget(agentId: string): Promise<void>
}

/** What became of the first message of a new thread. */
export interface FirstMessage {
  readonly status: 'waiting' | 'refused'
  readonly text: string
  readonly key: string
  readonly requesterMembershipId?: string | null
}

/**
 * The data of one signed-in workspace. Saves settle when the row is on disk and reject when it cannot be stored.
 * A disposed cache accepts every save and writes nothing. Where a save takes a generation, read it from
 * `viewGeneration` before the work starts that leads to the save: once the agent is forgotten, it is dropped.
 */
export interface WorkspaceCache {
  readonly queryClient: QueryClient
  readonly disposed: boolean
  /** Reads the stored rows that the last view needs, then starts to read the agents from the service. */
  showLastView(): Promise<void>
  /** Reads all stored rows. Before, only the pages and conversations of the last view are there. */
  hydrate(): Promise<void>
  /** Reads the stored drafts, unless that has been done; again after a failure. */
  readDrafts(): Promise<void>
  /** True once after a damaged cache file has taken something with it that the person had written. */
  takeLoss(): Promise<boolean>
  dispose(): Promise<void>

  readonly pages: RowCollection<PageRow>
  readonly conversations: RowCollection<ConversationRow>
  readonly accounts: RowCollection<ValueRow<Me>>
  readonly selections: RowCollection<SelectionRow>
  readonly drafts: RowCollection<DraftRecord>
  readonly activity: RowCollection<ActivityRow>
  readonly preferences: RowCollection<PreferencesRow>
  readonly creationDrafts: RowCollection<CreationDraftRow>
  readonly workspaces: RowCollection<WorkspaceViewRow>
  readonly activityThreads: RowCollection<ActivityThreadsRow>
  readonly activityPullRequests: RowCollection<ActivityPullRequestsRow>
  readonly instructionsDrafts: RowCollection<InstructionsDraftRow>
  readonly storeDrafts: RowCollection<ValueRow<unknown>>
  /** What the person has filled in or written elsewhere and not sent, by what it belongs to. */
  readonly unfinished: KeptValues
  readonly panelWidths: RowCollection<PanelWidthsRow>
  readonly browserRecents: RowCollection<BrowserRecentsRow>
  readonly remoteBrowserTabs: RowCollection<RemoteBrowserTabsRow>

  viewGeneration(agentId: string): number
  activityGeneration(agentId: string): number

  savePage(id: string, page: AgentsPage, generation?: number): Promise<void>
  /** Does nothing when the conversation is too large to be kept. */
  saveConversation(agentId: string, record: ConversationRecord, generation?: number): Promise<void>
  saveHistoryMarker(agentId: string, marker: ActivityMarker): Promise<void>
  saveAccount(me: Me): Promise<void>
  saveSelection(agentId: string | null, conversationId?: string): Promise<void>
  saveActivity(row: ActivityRow, generation?: number): Promise<void>
  savePreferences(notificationsEnabled: boolean): Promise<void>
  /** Members that are left out keep their stored values. */
  saveCreationDraft(row: Partial<CreationDraftRow> & Row): Promise<void>
  saveWorkspace(agentId: string, patch: WorkspaceView, generation: number, conversationId?: string): Promise<void>
  saveActivityThreads(
    agentId: string,
    entry: {
      readonly conversationId: string
      readonly unavailable?: boolean
      readonly rows: readonly object[]
    },
    generation: number,
  ): Promise<void>
  saveActivityPullRequests(agentId: string, page: unknown, activityGeneration: number): Promise<void>
  clearActivityPullRequests(agentId: string, activityGeneration?: number): Promise<void>
  clearActivity(agentId: string): Promise<void>
  computeStore(agentId: string): ComputeStore
  saveInstructionsDraft(agentId: string, text: string, expectedVersion: string): Promise<void>
  clearInstructionsDraft(agentId: string): Promise<void>
  saveStoreDraft(value: unknown): Promise<void>
  clearStoreDraft(): Promise<void>
  savePanelWidth(name: PanelName, width?: number | null): Promise<void>
  /** `scope`: an agent, `local` or `local-agent-browser`. The last two are always at generation 0. */
  recordBrowserVisit(
    scope: string,
    generation: number,
    visit: { readonly url: string; readonly title: string },
  ): Promise<void>
  saveRemoteBrowserTabs(agentId: string, generation: number, tabs: readonly RemoteBrowserTab[]): Promise<void>

  saveDraft(draft: DraftRecord): Promise<void>
  /** With the files that are still uploading. */
  getDraft(id: string): DraftRecord | undefined
  subscribeDraftAttachments(listener: () => void): () => void
  readonly draftSenders: DraftSenders
  retainFirstMessage(
    agentId: string,
    conversationId: string,
    message: FirstMessage,
    requesterUserId: string,
  ): Promise<void>
  localThreadDraft(agentId: string, conversationId: string): LocalThreadDraftStore
  controlMessageThread(entry: {
    readonly agent_id: string
    readonly thread: { readonly id: string }
  }): ReturnType<ApiClient['localThread']>

  readonly agents: ServerCollection<AgentRow>
  /** In the person's order. */
  readonly roster: RowCollection<RosterRow>
  /** Shows the new order at once; rejects when the service refused it. */
  moveAgent(agentId: string, placement: RosterPlacement): Promise<void>
  /** One row, the agent; none when it cannot be seen. */
  detail(agentId: string): ServerCollection<AgentDetail>
  settings(agentId: string): SettingsCollection
  inspector(agentId: string): Inspector
  /** Gives the agents whose page and cached conversations are fresh now. */
  warm(agentIds: readonly string[], options?: { readonly history?: boolean }): Promise<string[]>
  devices(): DeviceRegistry
  deviceGrants(deviceId: string): DeviceGrants
  /** One row, `store`. Null: this member may not see it. */
  store(): ServerCollection<ValueRow<AppConnectionsPage | null>>
  readonly avatars: AvatarCache
  /** One row, `page`. */
  teamApps(cursor?: string | null): ServerCollection<ValueRow<TeamAppsValue>>
  /** One row, `icon`; none when there is no picture. */
  teamAppIcon(siteId: string, iconUrl: string): ServerCollection<ImageRow>

  /** Drops what is kept of an agent that the person may no longer see. Drafts stay. */
  forgetAgent(agentId: string): Promise<void>
  discardDeletedAgent(agentId: string): Promise<void>
}
