/** What the stand-in service knows, all in memory. */

export interface Message {
  id: string
  role: 'user' | 'assistant' | 'tool' | 'system'
  text: string
  created_at: string
  run_id?: string
  delivery?: 'waiting'
  schema_version?: 1
  parts?: readonly MessagePart[]
  sender?: { id: string; name: string; avatar_url: string | null }
  images?: readonly { index: number; filename: string; mime_type: string }[]
  files?: readonly { filename: string }[]
}

export interface MessagePart {
  id: string
  type: string
  readonly [member: string]: unknown
}

export type RunStatus = 'accepted' | 'running' | 'completed' | 'failed' | 'cancelled'

export interface Run {
  run_id: string
  status: RunStatus
  text: string
  error?: string
}

export interface HeldInput {
  readonly message: Message
  readonly run: Run
}

/** What the list of threads says about a thread, beside its name and its time. */
export interface ThreadDetails {
  /** By default an agent's helper. */
  readonly kind?: 'thread' | 'subagent'
  readonly execution?: Readonly<Record<string, unknown>>
  readonly attention?: string
  readonly older?: boolean
  readonly snoozedUntil?: string
}

export interface Conversation {
  id: string
  title: string
  parentId: string | null
  messages: Message[]
  runs: Map<string, Run>
  active: Run | null
  /** Text of the reply that is being written, not yet a message. */
  streamed: string
  held: HeldInput[]
  reasoning: string | null
  updatedAt: string
  /** Where a thread stands; the main conversation has no such place. */
  group: 'needs' | 'failed' | 'working' | 'queued' | 'waiting' | 'done' | null
  details?: ThreadDetails
  /** Moves with every change, so that pollers see that something is new. */
  revision: number
}

/** How the agent's computer answers: anything but `ready` gives a 503. */
export type Gateway = 'ready' | 'starting' | 'draining' | 'failed'

export interface ModelSelection {
  provider: string
  model: string
  label: string
  reasoning: string | null
  billing: 'platform' | 'subscription'
}

export interface Skill {
  readonly name: string
  readonly description: string
  readonly available: boolean
  readonly can_configure: boolean
  enabled: boolean
}

export interface Routine {
  readonly id: string
  readonly name: string
  readonly managed: boolean
  readonly schedule_label: string
  readonly description: string | null
  readonly next_run_at: string | null
  readonly last_run_at: string | null
  readonly last_status: string | null
  readonly last_error: string | null
  enabled: boolean
}

export interface LibraryFile {
  readonly id: string
  readonly name: string
  readonly type: string
  readonly bytes: Uint8Array
  readonly createdAt: string
}

export interface PullRequest {
  readonly id: string
  readonly title: string
  readonly url: string
  readonly status: 'open' | 'draft' | 'merged' | 'closed'
}

export interface Agent {
  id: string
  name: string
  slug: string
  role: string
  persona: { colour: string; character: string }
  avatar: Readonly<Record<string, unknown>>
  status: 'active' | 'paused' | 'archived' | 'draft'
  visibility: 'private' | 'organization'
  canManage: boolean
  gateway: Gateway
  setupError: string | null
  attention: 'setup_failed' | 'run_failed' | 'approval' | 'question' | null
  unread: boolean
  revoked: boolean
  preview: string
  lastReplyAt: string | null
  updatedAt: string
  sharingVersion: number
  model: ModelSelection
  instructions: string
  settingsVersion: number
  skills: Skill[]
  skillsVersion: number
  routines: Routine[]
  library: LibraryFile[]
  pullRequests: PullRequest[]
  repositoriesVersion: number
  workRepositories: { repository_id: string }[]
  /** By connection id; a connection that is missing is off. */
  connections: Map<string, { enabled: boolean; generation: number }>
  conversations: Map<string, Conversation>
}

export interface Attachment {
  readonly id: string
  readonly agentId: string
  readonly fileName: string
  readonly contentType: string
  readonly byteSize: number
  readonly parts: Map<number, Uint8Array>
  ready: boolean
}

export interface VersionedPolicy {
  version: number
  [member: string]: unknown
}

export interface Device {
  readonly id: string
  name: string
  readonly environment: string
  revoked_at: string | null
  pairing_generation: number
  project_visibility: VersionedPolicy
  control_delivery_policy: VersionedPolicy
  control_spawn_policy: VersionedPolicy
  user_browser_access: string
  scheduled_check_ins: boolean
  readonly [member: string]: unknown
}

/** With the settings that every computer begins with. */
export const createDevice = (registration: {
  readonly id: string
  readonly name: string
  readonly platform: string
  readonly architecture: string
  readonly channel: string
  readonly native_device_id: string
}): Device => ({
  ...registration,
  environment: 'demo',
  pairing_generation: 1,
  revoked_at: null,
  connection_status: 'registered',
  connection_checked_at: new Date().toISOString(),
  scheduled_check_ins: false,
  project_visibility: { mode: 'all', folders: [], version: 1 },
  user_browser_access: 'off',
  control_delivery_policy: { restricted: false, version: 1 },
  control_spawn_policy: { max_agents: 2, repositories: [], version: 1 },
})

export interface DeviceGrant {
  readonly id: string
  readonly deviceId: string
  readonly agent_id: string
  readonly principal_id: string
  capabilities: string[]
  revision: number
  revoked_at: string | null
}

export interface TeamApp {
  readonly id: string
  readonly title: string
  readonly description: string
  readonly url: string
  readonly author: { readonly id: string; readonly name: string }
  readonly can_message_author: boolean
  readonly conversation_id: string | null
  readonly deployments_count: number
}

export interface DocumentVersion {
  readonly content: string
  readonly source: 'agent' | 'person'
  readonly publisher: string
}

export interface DocumentThread {
  readonly id: string
  readonly quote: string
  resolved: boolean
  readonly comments: {
    readonly id: string
    readonly author: string
    readonly author_kind: 'agent' | 'person'
    readonly body: string
    readonly created_at: string
  }[]
}

export interface StoredDocument {
  readonly id: string
  readonly slug: string
  readonly title: string
  /** Who made it. */
  readonly agentId: string
  canEdit: boolean
  /** The newest last. */
  readonly versions: DocumentVersion[]
  draft: { readonly content: string; readonly revision: number; readonly updated_by: string } | null
  readonly threads: DocumentThread[]
}

/** An account at an app, as the service keeps it. */
export interface AppAccount {
  readonly id: string
  readonly toolkit: string
  readonly name: string
  status: 'active' | 'pending' | 'error' | 'expired' | 'revoked'
  readonly ownership: 'personal' | 'organization'
  readonly owner: { readonly id: string; readonly name: string }
  /** Who the account is at the app, once that is verified. */
  label: string | null
  /** An admin keeps it from all agents. */
  paused: boolean
  /** How the sign-in in the browser ended. The account follows when it is synced. */
  signIn: 'allowed' | 'failed' | null
}

export interface CatalogApp {
  readonly toolkit: string
  readonly name: string
  readonly description?: string
  can_create_account: boolean
  disabled_reason: string | null
  certification: string
  agent_tools: boolean
  catalog_section: string
}

export interface Organization {
  readonly id: string
  readonly slug: string
  readonly name: string
  appAccounts: AppAccount[]
  appCatalog: CatalogApp[]
  /** Who may connect apps for the organization. */
  readonly admins: Set<string>
  /** In roster order. */
  agents: Agent[]
  devices: Device[]
  deviceGrants: DeviceGrant[]
  readonly allAgentsAccess: Set<string>
  readonly teamApps: readonly TeamApp[]
  readonly documents: readonly StoredDocument[]
}

export interface User {
  readonly id: string
  readonly name: string
  readonly email: string
  readonly picture_url: string | null
  readonly superadmin: boolean
  readonly organizationIds: readonly string[]
}

export interface Workspace {
  readonly users: readonly User[]
  readonly organizations: readonly Organization[]
  readonly attachments: Map<string, Attachment>
  /** Public keys of computers by registration. */
  readonly deviceKeys: Map<string, string>
  /** Pictures of messages by message id, in the order of their `images`. */
  readonly images: Map<string, readonly { type: string; bytes: Uint8Array }[]>
}

export const mainConversationId = 'main'

export function newId(prefix: string): string {
  return `${prefix}_${crypto.randomUUID().replaceAll('-', '')}`
}

export function createConversation(id: string, title: string, parentId: string | null = null): Conversation {
  return {
    id,
    title,
    parentId,
    messages: [],
    runs: new Map(),
    active: null,
    streamed: '',
    held: [],
    reasoning: null,
    group: parentId === null ? null : 'done',
    updatedAt: new Date().toISOString(),
    revision: 0,
  }
}

/** A new version takes the place of the draft that was there. */
export function publishDocument(document: StoredDocument, content: string, publisher = 'Moss'): void {
  document.versions.push({ content, source: 'agent', publisher })
  document.draft = null
}

export function touch(conversation: Conversation): void {
  conversation.revision += 1
  conversation.updatedAt = new Date().toISOString()
}

export function isActive(run: Run | null | undefined): boolean {
  return run?.status === 'accepted' || run?.status === 'running'
}

/** Puts a message in place of the one with its id, else at the end. */
export function storeMessage(conversation: Conversation, message: Message): void {
  const index = conversation.messages.findLastIndex(({ id }) => id === message.id)
  if (index < 0) conversation.messages.push(message)
  else conversation.messages[index] = message
  touch(conversation)
}
