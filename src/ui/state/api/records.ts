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

export interface TeamMember {
  readonly id: string
  readonly name: string
}

export interface AgentDetail extends AgentSummary {
  readonly can_queue_input?: boolean
  readonly description?: string
  /** The audience is that of the agent's project. */
  readonly sharing_fixed?: boolean
  readonly can_manage_sharing?: boolean
  readonly can_name_managers?: boolean
  /** What the team may do with a shared agent. */
  readonly team_role?: 'collaborator' | 'manager'
  readonly managers?: readonly TeamMember[]
  readonly local_agent_control_available?: boolean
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
  readonly title?: string
  readonly description?: string
  /** The agent that published it. */
  readonly author?: { readonly id?: string; readonly name?: string }
  /** The person may write to that agent. */
  readonly can_message_author?: boolean
  /** Where the agent made it. */
  readonly conversation_id?: string | null
  readonly url?: string
  readonly icon_url?: string | null
  readonly deployments_count?: number
}

export interface TeamAppsPage {
  readonly items: readonly TeamApp[]
  readonly next_cursor?: string | null
}

export interface Skill {
  readonly name: string
  readonly description?: string
  /** False: the agent's computer lacks something for it. */
  readonly available?: boolean
  readonly enabled?: boolean
  readonly can_configure?: boolean
}

export interface SkillsValue {
  readonly can_manage: boolean
  readonly version: string | number
  readonly skills: readonly Skill[]
}

export interface RepositoryChoice {
  readonly id: string
  readonly name?: string
  readonly slug?: string
  readonly available: boolean
}

export interface RepositoriesValue {
  readonly can_manage: boolean
  readonly version: string | number
  /** What the agent may work on. */
  readonly work_repositories: readonly { readonly repository_id: string }[]
  /** What was found for a search; without one, some. */
  readonly repository_choices: readonly RepositoryChoice[]
  readonly repository_choices_truncated?: boolean
  readonly repository_choices_error?: string
  readonly environments?: Readonly<Record<string, unknown>>
}

export interface ListedRecord {
  readonly id: string
  readonly url?: string | null
  readonly title?: string | null
  readonly status?: string | null
}

/** A file that an agent saved. */
export interface LibraryFile {
  readonly id: string
  readonly filename: string
  readonly title?: string
  readonly content_type: string
  readonly byte_size: number
  readonly checksum_sha256?: string
  readonly created_at: string
}

export interface LibraryPage extends CursorPage {
  readonly items: readonly LibraryFile[]
}

/** A page that an agent published. */
export interface PublishedSite {
  readonly id: string
  readonly name: string
  readonly url: string
  readonly visibility?: 'public' | 'org' | 'private'
  readonly https?: string
  readonly deployments_count?: number
  readonly deployed_at?: string
}

export interface SitesPage extends CursorPage {
  readonly items: readonly PublishedSite[]
}

export interface Routine {
  readonly id: string
  readonly name: string
  /** Built into the agent. */
  readonly managed: boolean
  readonly enabled: boolean
  readonly schedule_label: string
  readonly description?: string
  readonly next_run_at?: string
  readonly last_run_at?: string
  /** `ok` for a good run. */
  readonly last_status?: string
  readonly last_error?: string
  /** The small model that the routine uses for its own work. */
  readonly utility_model?: {
    readonly selected: string | null
    readonly options: readonly { readonly id: string; readonly label: string }[]
  }
}

export interface RoutinesPage {
  readonly can_manage?: boolean
  readonly routines: readonly Routine[]
  readonly next_cursor?: string | null
}

export interface ItemsPage {
  readonly items: readonly ListedRecord[]
  readonly next_cursor?: string | null
}

/** A personal plan, as far as an agent may use it. */
export interface SubscriptionProfile {
  readonly id: string
  readonly provider: string
  readonly label: string
  readonly email?: string
  /** Kept for the person's other agents. */
  readonly saved?: boolean
  readonly usable?: boolean
  readonly can_disconnect?: boolean
}

/** A saved plan, with the agents that answer on it. */
export interface SubscriptionAccount extends SubscriptionProfile {
  readonly agents?: readonly { readonly id: string; readonly name: string; readonly organization: string }[]
}

export interface SubscriptionModel {
  readonly id: string
  readonly name: string
  readonly provider: string
  readonly reasoning: readonly string[]
  readonly default_reasoning?: string
}

export interface SignInStep {
  readonly id: string
  readonly title?: string
  readonly message?: string
  readonly device_code?: string
  readonly external_url?: string
  /** `text`, `select` and `confirm` want an answer. */
  readonly type?: string
  readonly sensitive?: boolean
  readonly options: readonly { readonly label: string; readonly value: string }[]
}

/** A sign-in to a provider, step by step. */
export interface SubscriptionLogin {
  readonly id: string
  readonly done: boolean
  readonly status?: string
  readonly pending: boolean
  readonly error?: string
  readonly step?: SignInStep
}

export interface SubscriptionState {
  readonly available: boolean
  /** Why not. */
  readonly reason?: string
  readonly can_make_private?: boolean
  readonly version: number | string
  readonly sharing_version?: number
  readonly profiles?: readonly SubscriptionProfile[]
  readonly models?: readonly SubscriptionModel[]
  readonly ready_providers?: readonly string[]
  readonly selection_ready?: boolean
  readonly selection?: {
    readonly provider: string
    readonly model: string
    readonly profile_id?: string | null
    readonly reasoning?: string | null
  } | null
  readonly methods?: readonly { readonly id: string }[]
  readonly login?: SubscriptionLogin | null
}

/** The change is under way; a `select` may name the profile that the service chose. */
export interface PendingSubscriptionChange {
  readonly pending: unknown
  readonly profile_id?: string | null
}

export interface SubscriptionAction {
  readonly action_name: string
  readonly profile_id?: string | null
  /** Of the settings that the action changes. */
  readonly version?: string | number
  readonly provider?: string
  readonly model?: string
  readonly reasoning?: string | null
  /** How to sign in. */
  readonly method?: string
  readonly login_id?: string
  readonly step_id?: string
  readonly value?: string | boolean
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
  /** What the account means for the agent whose apps are read. */
  readonly access?: string
  readonly connected_by_you?: boolean
  readonly connected_by?: string
  readonly provider_identity?: ProviderIdentity
  readonly provider_disabled_reason?: string
  readonly slack_as_you?: boolean
  readonly can_sync?: boolean
  readonly can_reconnect?: boolean
  readonly can_delete?: boolean
  readonly can_disconnect?: boolean
  readonly sharing_status?: string
  readonly team_sharing_enabled?: boolean
  /** By which an agent is given the account. */
  readonly reference?: string
}

/** Who an account is at its app. Only what is verified counts. */
export interface ProviderIdentity {
  readonly status?: string
  readonly account_label?: string
  readonly workspace_label?: string
}

export interface CatalogEntry {
  readonly toolkit: string
  readonly name: string
  readonly can_create_account?: boolean
  readonly disabled_reason?: string
  readonly certification?: string
  readonly agent_tools?: boolean
  readonly catalog_section?: string
  readonly category?: string
  readonly description?: string
}

export interface AppConnectionsPage extends CursorPage {
  readonly connections: readonly AppConnection[]
  readonly catalog: readonly CatalogEntry[]
  readonly can_manage?: boolean
  readonly private_agent?: boolean
  /** The kind of account that the person adds for the agent. */
  readonly connect_as?: string
  /** By toolkit; null says that the person cannot connect it. */
  readonly connect_as_by_toolkit?: JsonObject
  readonly added_toolkits?: readonly string[]
  readonly accounts_path?: string
  readonly connected_counts?: JsonObject
  readonly pending_counts?: JsonObject
  /** What the agent may use. */
  readonly enabled_toolkits?: readonly string[]
  readonly slack?: JsonObject
  readonly email?: JsonObject
}

/** What a device was asked to do, followed until its `state` is final. */
export interface DeviceControlOperation {
  readonly id: string
  readonly state: string
  readonly action?: string
  readonly device_id?: string
  readonly provider?: string
  readonly references?: JsonObject
}

export interface OperationAnswer {
  readonly operation: DeviceControlOperation
}
