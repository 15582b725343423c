import type { JsonObject } from '#shared/checks.ts'
import type { Attachment } from '../api/attachments.ts'
import type { AgentChoice, DeviceGrant } from '../api/device-records.ts'
import type { ActivityMarker, AgentsPage, AgentSummary, DeviceControlOperation, TeamApp } from '../api/records.ts'
import type { ConversationRecord } from '../conversation/types.ts'
import type { ModelPolicy, PendingInput, RunReceipt, Speed } from '../delivery/types.ts'

/** Rows are never changed in place: a changed row is another object. */
export interface Row {
  readonly id: string
}

/* Rows that only the page writes */

export interface ValueRow<T> extends Row {
  readonly value: T
}

export interface UnfinishedRow extends ValueRow<unknown> {
  readonly changedAt: number
}

/** `id`: the agent, or `roster` for the page without one. */
export type PageRow = ValueRow<AgentsPage>

export interface ConversationRow extends ValueRow<ConversationRecord> {
  readonly agentId: string
  readonly observedAt: number
  /** The agent's activity marker when the conversation was last warmed. */
  readonly marker?: ActivityMarker
}

/** `id`: an agent, or `workspace` for the last selection of all. */
export interface SelectionRow extends Row {
  readonly agentId: string | null
  readonly conversationId: string
  readonly draftId?: string
}

/** The last request to a coding thread on somebody's computer. */
export interface LocalThreadIntent {
  readonly key: string
  readonly action: string
  readonly arguments: JsonObject
}

export interface LocalThreadDraft {
  readonly text: string
  readonly intent: LocalThreadIntent | null
  readonly receipt: DeviceControlOperation | null
  readonly error: string | null
  readonly busy: boolean
}

export interface DraftRecord extends Row {
  readonly agentId: string
  readonly conversationId: string
  readonly text: string
  readonly attachments?: readonly Attachment[] | undefined
  readonly modelPolicy?: ModelPolicy | undefined
  readonly speed?: Speed | undefined
  /** The input that was sent and is not confirmed yet. */
  readonly operation?: PendingInput | null
  /** Of the last confirmed input. */
  readonly receipt?: RunReceipt | null
  readonly acceptedAt?: number | null
  readonly localThread?: LocalThreadDraft
}

/** What the person knows of an agent's main conversation. */
export interface ActivityRow extends Row {
  readonly latestMessageId: string | null
  readonly readMessageId: string | null
  readonly notifiedMessageId: string | null
  readonly deliveredMessageId: string | null
  /** Newest last. */
  readonly knownMessageIds: readonly string[]
  readonly knownNoticeIds: readonly string[]
}

export interface PreferencesRow extends Row {
  readonly notificationsEnabled: boolean
}

export interface PendingCreation {
  readonly key: string
  readonly name: string
  readonly visibility: string
  readonly connectionGrants: readonly string[]
  /** Other agents that had this name already. */
  readonly namesakeIds?: readonly string[]
}

/** The agent that is being created; its `id` is `new`. */
export interface CreationDraftRow extends Row {
  readonly name: string
  readonly visibility?: string
  readonly connectionGrants?: readonly string[]
  readonly operation: PendingCreation | null
  readonly createdAgentId: string | null
}

/** How far the choice of a computer for a new thread has come. */
export interface ComputeViewRow extends Row {
  readonly creation?: object | null
  readonly choices?: object | null
}

/** Names a stored picture of an agent. */
export interface AvatarKeyRow extends Row {
  readonly agentId: string
}

/** How the agent inspector was left. */
export interface WorkspaceView {
  readonly section?: unknown
  /** The last picture of the agent's computer, as a data address. */
  readonly frame?: string | null
  readonly computer?: unknown
  readonly subagents?: unknown
  readonly transcript?: unknown
  readonly inspected?: unknown
}

export interface WorkspaceViewRow extends ValueRow<WorkspaceView> {
  readonly agentId: string
}

export interface ActivityThreadsRow extends Row {
  readonly agentId: string
  readonly rows: readonly JsonObject[]
}

export interface ActivityPullRequestsRow extends Row {
  readonly page: unknown
}

export interface InstructionsDraftRow extends Row {
  readonly text: string
  /** The version of the settings that the text was written against. */
  readonly expectedVersion: string
}

export type PanelName = 'navigation' | 'inspector' | 'browser'

export type PanelWidthsRow = Row & { readonly [Name in PanelName]?: number | null }

export interface BrowserRecent {
  readonly url: string
  readonly title: string
  readonly visitedAt: number
}

export interface BrowserRecentsRow extends Row {
  /** Newest first. */
  readonly entries: readonly BrowserRecent[]
}

export interface RemoteBrowserTab {
  readonly targetId: string
  readonly title: string
}

export interface RemoteBrowserTabsRow extends Row {
  readonly tabs: readonly RemoteBrowserTab[]
}

/* Rows that mirror the service */

export interface AgentRow extends ValueRow<AgentSummary> {
  readonly position: number
  readonly mainDraftId: string
}

export interface RosterRow extends Row {
  readonly agent: AgentSummary
  readonly activity?: ActivityRow | undefined
}

export interface DeviceGrantsPage {
  readonly grants: readonly DeviceGrant[]
  readonly active_grants: readonly DeviceGrant[]
  readonly agent_choices: readonly AgentChoice[]
  readonly all_agents_access: boolean
}

export interface ImageRow extends Row {
  /** A data address. */
  readonly url: string
}

export type TeamAppsValue =
  | { readonly items: readonly TeamApp[]; readonly nextCursor: string | null | undefined; readonly error?: undefined }
  | { readonly error: string; readonly items?: undefined }
