import { isHttpsUrl, isObject, isWebUrl } from '#shared/checks.ts'
import {
  filledText,
  flag,
  listOf,
  nullOr,
  number,
  object,
  oneOf,
  or,
  orEmpty,
  orFalse,
  orNull,
  type Reader,
  readWhen,
  recordOf,
  text,
  textOrNumber,
} from '#shared/readers.ts'
import type {
  AgentDetail,
  AgentSettings,
  AgentsPage,
  AgentSummary,
  AppConnection,
  AppConnectionsPage,
  CatalogEntry,
  CursorPage,
  DeviceControlOperation,
  ItemsPage,
  LibraryFile,
  LibraryPage,
  ListedRecord,
  Me,
  ModelChoice,
  OperationAnswer,
  ProviderIdentity,
  PublishedSite,
  RepositoriesValue,
  RepositoryChoice,
  RosterEntry,
  RosterPage,
  Routine,
  RoutinesPage,
  SignInStep,
  SitesPage,
  Skill,
  SkillsValue,
  SubscriptionAccount,
  SubscriptionLogin,
  SubscriptionModel,
  SubscriptionProfile,
  SubscriptionState,
  TeamApp,
  TeamAppsPage,
  TeamMember,
} from './records.ts'

/* The checks of the records, for what the service sends and for what was kept of it. */

export const me = recordOf<Me>(
  { id: filledText, organizations: orEmpty(recordOf<Me['organizations'][number]>({ id: text, slug: text }, {})) },
  {
    name: text,
    email: text,
    picture_url: text,
    superadmin: flag,
    enabled_features: listOf(text),
    analytics_distinct_id: text,
    analytics_internal: flag,
  },
)

const summaryMembers = {
  slug: text,
  runtime_version: text,
  provisioning: recordOf<NonNullable<AgentSummary['provisioning']>>({ status: text }, { error: text }),
  preview: recordOf<NonNullable<AgentSummary['preview']>>({}, { text }),
  preview_received_at: text,
  visibility: oneOf('private', 'organization'),
  has_unread_updates: flag,
  attention: oneOf('setup_failed', 'run_failed', 'approval', 'question'),
  last_reply_at: text,
  updated_at: text,
  persona: object,
  avatar: object,
  can_manage: flag,
  can_delete: flag,
  sharing_version: number,
}

const identity = { id: filledText, name: text, status: text }

export const agentSummary = recordOf<AgentSummary>(identity, summaryMembers)
export const teamMember = recordOf<TeamMember>({ id: filledText, name: text }, {})
export const agentDetail = recordOf<AgentDetail>(identity, {
  ...summaryMembers,
  can_queue_input: flag,
  description: text,
  sharing_fixed: flag,
  can_manage_sharing: flag,
  can_name_managers: flag,
  team_role: oneOf('collaborator', 'manager'),
  managers: listOf(teamMember),
  local_agent_control_available: flag,
})

const pagination = recordOf<NonNullable<CursorPage['pagination']>>({}, { next: text })

const rosterEntry: Reader<RosterEntry> = (value) => ({
  id: (isObject(value) && filledText(value.id)) || null,
  agent: agentSummary(value) ?? null,
})

export const rosterPage = recordOf<RosterPage>(
  { agents: listOf(rosterEntry) },
  { pinned_agent: rosterEntry, pagination },
)

const modelChoice = recordOf<ModelChoice>(
  {
    provider: text,
    model: text,
    label: text,
    cost_tier: number,
    available: orFalse,
    reasoning: orEmpty(text),
    speeds: orEmpty(text),
  },
  { default_reasoning: text },
)

/** Only a plain null says that no agent is selected. One that cannot be read stays as it was known. */
export const agentsPage = (known?: AgentDetail | null): Reader<AgentsPage> => {
  const page = recordOf<AgentsPage>(
    { selected_agent: nullOr((value) => agentDetail(value) ?? known ?? undefined), agents: orEmpty(agentSummary) },
    { pagination, creation_enabled: flag, runtime_versions: listOf(text), model_choices: listOf(modelChoice) },
  )
  return (value) => {
    const read = page(value)
    if (!read || read.agents.length > 0) return read
    // Who has agents must not be told that there are none.
    if (read.selected_agent) return { ...read, agents: [read.selected_agent] }
    const { agents } = value as AgentsPage
    return Array.isArray(agents) && agents.length === 0 ? read : undefined
  }
}

export const agentSettings = recordOf<AgentSettings>(
  { version: text, can_manage: orFalse, instructions: or(text, '') },
  {},
)

export const teamApp = recordOf<TeamApp>(
  { id: filledText },
  {
    title: text,
    description: text,
    author: recordOf<NonNullable<TeamApp['author']>>({}, { id: text, name: text }),
    can_message_author: flag,
    conversation_id: text,
    url: text,
    icon_url: text,
    deployments_count: number,
  },
)
export const teamAppsPage = recordOf<TeamAppsPage>({ items: listOf(teamApp) }, { next_cursor: text })

export const skillsValue = recordOf<SkillsValue>(
  {
    can_manage: orFalse,
    version: textOrNumber,
    skills: listOf(
      recordOf<Skill>({ name: filledText }, { description: text, available: flag, enabled: flag, can_configure: flag }),
    ),
  },
  {},
)

export const repositoriesValue = recordOf<RepositoriesValue>(
  {
    can_manage: orFalse,
    version: textOrNumber,
    work_repositories: listOf(
      recordOf<RepositoriesValue['work_repositories'][number]>({ repository_id: filledText }, {}),
    ),
    repository_choices: orEmpty(
      recordOf<RepositoryChoice>({ id: filledText, available: orFalse }, { name: text, slug: text }),
    ),
  },
  { repository_choices_truncated: flag, repository_choices_error: text, environments: object },
)

export const listedRecord = recordOf<ListedRecord>({ id: filledText }, { url: text, title: text, status: text })
export const itemsPage = recordOf<ItemsPage>({ items: listOf(listedRecord) }, { next_cursor: text })

export const libraryPage = recordOf<LibraryPage>(
  {
    items: listOf(
      recordOf<LibraryFile>(
        {
          id: filledText,
          filename: filledText,
          content_type: or(text, ''),
          byte_size: or(number, 0),
          created_at: text,
        },
        { title: text, checksum_sha256: text },
      ),
    ),
  },
  { pagination },
)

export const sitesPage = recordOf<SitesPage>(
  {
    items: listOf(
      recordOf<PublishedSite>(
        { id: filledText, name: text, url: readWhen((value) => isWebUrl(value)) },
        {
          visibility: oneOf('public', 'org', 'private'),
          https: text,
          deployments_count: number,
          deployed_at: text,
        },
      ),
    ),
  },
  { pagination },
)

const modelOption = recordOf<{ readonly id: string; readonly label: string }>({ id: filledText, label: text }, {})
export const routine = recordOf<Routine>(
  { id: filledText, name: text, managed: orFalse, enabled: orFalse, schedule_label: or(text, '') },
  {
    description: text,
    next_run_at: text,
    last_run_at: text,
    last_status: text,
    last_error: text,
    utility_model: recordOf<NonNullable<Routine['utility_model']>>(
      { selected: orNull(text), options: orEmpty(modelOption) },
      {},
    ),
  },
)
export const routinesPage = recordOf<RoutinesPage>(
  { routines: listOf(routine) },
  { can_manage: flag, next_cursor: text },
)

const profileIdentity = { id: filledText, provider: text, label: or(text, '') }
const profileMembers = { email: text, saved: flag, usable: flag, can_disconnect: flag }
const subscriptionProfile = recordOf<SubscriptionProfile>(profileIdentity, profileMembers)
export const subscriptionAccount = recordOf<SubscriptionAccount>(profileIdentity, {
  ...profileMembers,
  agents: listOf(
    recordOf<NonNullable<SubscriptionAccount['agents']>[number]>(
      { id: filledText, name: text, organization: or(text, '') },
      {},
    ),
  ),
})
const subscriptionModel = recordOf<SubscriptionModel>(
  { id: filledText, name: text, provider: text, reasoning: orEmpty(text) },
  { default_reasoning: text },
)
const signInStep = recordOf<SignInStep>(
  {
    id: text,
    options: orEmpty(recordOf<SignInStep['options'][number]>({ label: text, value: text }, {})),
  },
  {
    title: text,
    message: text,
    device_code: text,
    external_url: readWhen(isHttpsUrl),
    type: text,
    sensitive: flag,
  },
)
export const subscriptionState = recordOf<SubscriptionState>(
  // Only the settings of an agent that can use a plan have a version: the others change with its sharing.
  { available: orFalse, version: or(textOrNumber, '') },
  {
    reason: text,
    can_make_private: flag,
    sharing_version: number,
    profiles: listOf(subscriptionProfile),
    models: listOf(subscriptionModel),
    ready_providers: listOf(text),
    selection_ready: flag,
    selection: recordOf<NonNullable<SubscriptionState['selection']>>(
      { provider: text, model: text },
      { profile_id: text, reasoning: text },
    ),
    methods: listOf(recordOf<{ readonly id: string }>({ id: filledText }, {})),
    login: recordOf<SubscriptionLogin>(
      { id: text, done: orFalse, pending: orFalse },
      { status: text, error: text, step: signInStep },
    ),
  },
)

const appConnection = recordOf<AppConnection>(
  { id: filledText, toolkit: text, name: text, status: or(text, '') },
  {
    ownership: text,
    enabled: flag,
    can_enable: flag,
    generation: number,
    access: text,
    connected_by_you: flag,
    connected_by: filledText,
    provider_identity: recordOf<ProviderIdentity>(
      {},
      { status: text, account_label: filledText, workspace_label: filledText },
    ),
    provider_disabled_reason: filledText,
    slack_as_you: flag,
    can_sync: flag,
    can_reconnect: flag,
    can_delete: flag,
    can_disconnect: flag,
    sharing_status: text,
    team_sharing_enabled: flag,
    reference: text,
  },
)
const catalogEntry = recordOf<CatalogEntry>(
  { toolkit: filledText, name: text },
  {
    can_create_account: flag,
    disabled_reason: filledText,
    certification: text,
    agent_tools: flag,
    catalog_section: text,
    category: filledText,
    description: filledText,
  },
)
export const appConnectionsPage = recordOf<AppConnectionsPage>(
  { connections: listOf(appConnection), catalog: orEmpty(catalogEntry) },
  {
    can_manage: flag,
    pagination,
    private_agent: flag,
    connect_as: filledText,
    connect_as_by_toolkit: object,
    added_toolkits: listOf(text),
    accounts_path: filledText,
    connected_counts: object,
    pending_counts: object,
    enabled_toolkits: listOf(filledText),
    slack: object,
    email: object,
  },
)

export const controlOperation = recordOf<DeviceControlOperation>(
  { id: filledText, state: text },
  { action: text, device_id: text, provider: text, references: object },
)
export const operationAnswer = recordOf<OperationAnswer>({ operation: controlOperation }, {})
