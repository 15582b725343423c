import type { JsonObject } from '#shared/checks.ts'

/** Records of the service that are kept as they come. Only the members that somebody reads are named. */

export interface Me {
  readonly id: string
  readonly name?: string | null
  readonly email?: string | null
  readonly picture_url?: string | null
  readonly superadmin?: boolean
  readonly enabled_features?: readonly string[]
  readonly organizations: readonly { readonly id: string; readonly slug: string }[]
  readonly analytics_distinct_id?: string | null
  readonly analytics_internal?: boolean
}

export type AgentAttention = 'setup_failed' | 'run_failed' | 'approval' | 'question'

export interface AgentSummary {
  readonly id: string
  readonly name: string
  readonly slug?: string
  readonly status: string
  readonly runtime_version?: string
  readonly provisioning?: { readonly status: string; readonly error?: string | null } | null
  readonly preview?: { readonly text?: string | null } | null
  readonly preview_received_at?: string | null
  readonly visibility?: 'private' | 'organization'
  readonly has_unread_updates?: boolean
  readonly attention?: AgentAttention | null
  readonly last_reply_at?: string | null
  readonly updated_at?: string | null
  readonly persona?: JsonObject | null
  readonly avatar?: JsonObject | null
  readonly can_manage?: boolean
  readonly can_delete?: boolean
  /** Changes to the agent name the version that they are based on. */
  readonly sharing_version?: number
}

export interface AgentDetail extends AgentSummary {
  readonly can_queue_input?: boolean
}

export interface CursorPage {
  readonly pagination?: { readonly next?: string | null } | null
}

/** One place of the roster. Of an agent whose record cannot be read, at most the id is known. */
export interface RosterEntry {
  readonly id: string | null
  readonly agent: AgentSummary | null
}

export interface RosterPage extends CursorPage {
  readonly pinned_agent?: RosterEntry | null
  readonly agents: readonly RosterEntry[]
}

export interface ModelChoice {
  readonly provider: string
  readonly model: string
  readonly label: string
  readonly cost_tier: number
  readonly available: boolean
  readonly reasoning: readonly string[]
  readonly default_reasoning?: string | null
  readonly speeds: readonly string[]
}

export interface AgentsPage extends CursorPage {
  readonly selected_agent: AgentDetail | null
  readonly agents: readonly AgentSummary[]
  readonly creation_enabled?: boolean
  readonly runtime_versions?: readonly string[]
  readonly model_choices?: readonly ModelChoice[]
}

/** Changes whenever the agent's main conversation does; only compared. */
export type ActivityMarker = unknown

export interface AgentSettings {
  readonly version: string
  readonly can_manage: boolean
  readonly instructions: string
}

export interface TeamApp {
  readonly id: string
  readonly name?: string
  readonly url?: string
  readonly icon_url?: string | null
  readonly deployments_count?: number
  readonly [member: string]: unknown
}

export interface TeamAppsPage {
  readonly items: readonly TeamApp[]
  readonly next_cursor?: string | null
}

export interface SkillsValue {
  readonly can_manage: boolean
  readonly version: string
  readonly skills: readonly { readonly name: string; readonly enabled?: boolean; readonly can_configure?: boolean }[]
}

export interface RepositoriesValue {
  readonly can_manage: boolean
  readonly [member: string]: unknown
}

export interface ListedRecord {
  readonly id: string
  readonly [member: string]: unknown
}

export interface LibraryPage extends CursorPage {
  readonly items: readonly ListedRecord[]
}

export interface RoutinesPage {
  readonly can_manage?: boolean
  readonly routines: readonly ListedRecord[]
  readonly next_cursor?: string | null
}

export interface ItemsPage {
  readonly items: readonly ListedRecord[]
  readonly next_cursor?: string | null
}

export interface SubscriptionState {
  readonly available: boolean
  readonly version: number | string
  readonly sharing_version?: number
  readonly selection_ready?: boolean
  readonly selection?: {
    readonly provider: string
    readonly model: string
    readonly profile_id?: string | null
    readonly reasoning?: string | null
  } | null
  readonly methods?: readonly { readonly id: string }[]
  readonly [member: string]: unknown
}

/** The change is under way; a `select` may name the profile that the service chose. */
export interface PendingSubscriptionChange {
  readonly pending: unknown
  readonly profile_id?: string | null
}

export interface SubscriptionAction {
  readonly action_name: string
  readonly profile_id?: string | null
  readonly [member: string]: unknown
}

export interface AppConnection {
  readonly id: string
  readonly toolkit: string
  readonly name: string
  readonly status: string
  readonly ownership?: string
  readonly enabled?: boolean
  readonly can_enable?: boolean
  readonly generation?: number
  readonly [member: string]: unknown
}

export interface CatalogEntry {
  readonly toolkit: string
  readonly name: string
  readonly [member: string]: unknown
}

export interface AppConnectionsPage extends CursorPage {
  readonly connections: readonly AppConnection[]
  readonly catalog: readonly CatalogEntry[]
  readonly can_manage?: boolean
  readonly [member: string]: unknown
}

export interface VersionedPolicy {
  readonly version: number
  readonly [member: string]: unknown
}

export interface Device {
  readonly id: string
  readonly name?: string
  readonly control_delivery_policy?: VersionedPolicy | null
  readonly control_spawn_policy?: VersionedPolicy | null
  readonly project_visibility?: VersionedPolicy | null
  readonly user_browser_access?: unknown
  readonly [member: string]: unknown
}

export interface DevicesPage {
  readonly devices: readonly Device[]
  readonly next_cursor?: string | null
}

export interface DeviceGrant {
  readonly id: string
  readonly revision: number
  readonly capabilities: unknown
  readonly [member: string]: unknown
}

export interface DeviceGrantsAnswer {
  readonly grants: readonly DeviceGrant[]
  readonly active_grants: readonly DeviceGrant[]
  readonly agent_choices: readonly ListedRecord[]
  readonly all_agents_access?: boolean
  readonly next_cursor?: string | null
}

/** What a device was asked to do, followed until its `state` is final. */
export interface DeviceControlOperation {
  readonly id: string
  readonly state: string
  readonly [member: string]: unknown
}

export interface OperationAnswer {
  readonly operation: DeviceControlOperation
}

/** A workflow that an agent proposes in a conversation. */
export interface WorkflowProposal {
  readonly id: string
  /** The version that the person sees; changes name it. */
  readonly digest: string
  readonly base_digest?: string | null
  readonly path: string
  readonly name?: string | null
  readonly definition: JsonObject
  readonly pipeline_checkpoints?: JsonObject
  readonly pipeline_commands?: JsonObject
  readonly native_rows?: readonly JsonObject[] | null
  readonly starts?: (JsonObject & { readonly on?: boolean }) | null
  readonly saved?: { readonly at: string; readonly by: { readonly kind: string; readonly name: string } } | null
  readonly can_save?: boolean
  readonly can_manage?: boolean
  readonly can_set_trigger?: boolean
  readonly can_revise?: boolean
  readonly trigger_error?: string | null
  readonly error?: string | null
  readonly stale?: boolean
  readonly runs_on_earlier_version?: number
  readonly agent_steps?: {
    readonly model: string | null
    readonly reasoning: string | null
    readonly reasoning_mixed?: boolean
  } | null
  readonly model_choices?: readonly JsonObject[]
  readonly reasoning_choices?: readonly string[]
}
