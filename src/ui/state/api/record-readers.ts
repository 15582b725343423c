import { isObject } from '#shared/checks.ts'
import {
  anything,
  either,
  filledText,
  flag,
  listOf,
  nullOr,
  number,
  object,
  oneOf,
  orEmpty,
  orFalse,
  orNull,
  present,
  type Reader,
  recordOf,
  text,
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
  Device,
  DeviceControlOperation,
  DeviceGrant,
  DeviceGrantsAnswer,
  DevicesPage,
  ItemsPage,
  LibraryPage,
  ListedRecord,
  Me,
  ModelChoice,
  OperationAnswer,
  RepositoriesValue,
  RosterEntry,
  RosterPage,
  RoutinesPage,
  SkillsValue,
  SubscriptionState,
  TeamApp,
  TeamAppsPage,
  VersionedPolicy,
  WorkflowProposal,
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
export const agentDetail = recordOf<AgentDetail>(identity, { ...summaryMembers, can_queue_input: flag })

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

export const agentSettings = recordOf<AgentSettings>({ version: text, can_manage: orFalse, instructions: text }, {})

export const teamApp = recordOf<TeamApp>(
  { id: filledText },
  { name: text, url: text, icon_url: text, deployments_count: number },
)
export const teamAppsPage = recordOf<TeamAppsPage>({ items: listOf(teamApp) }, { next_cursor: text })

export const skillsValue = recordOf<SkillsValue>(
  {
    can_manage: orFalse,
    version: text,
    skills: listOf(
      recordOf<SkillsValue['skills'][number]>({ name: filledText }, { enabled: flag, can_configure: flag }),
    ),
  },
  {},
)
export const repositoriesValue = recordOf<RepositoriesValue>({ can_manage: orFalse }, {})

export const listedRecord = recordOf<ListedRecord>({ id: filledText }, {})
export const libraryPage = recordOf<LibraryPage>({ items: listOf(listedRecord) }, { pagination })
export const itemsPage = recordOf<ItemsPage>({ items: listOf(listedRecord) }, { next_cursor: text })
export const routinesPage = recordOf<RoutinesPage>(
  { routines: listOf(listedRecord) },
  { can_manage: flag, next_cursor: text },
)

export const subscriptionState = recordOf<SubscriptionState>(
  { available: orFalse, version: either(number, text) },
  {
    sharing_version: number,
    selection_ready: flag,
    selection: recordOf<NonNullable<SubscriptionState['selection']>>(
      { provider: text, model: text },
      { profile_id: text, reasoning: text },
    ),
    methods: listOf(recordOf<{ readonly id: string }>({ id: filledText }, {})),
  },
)

export const appConnection = recordOf<AppConnection>(
  { id: filledText, toolkit: text, name: text, status: text },
  { ownership: text, enabled: flag, can_enable: flag, generation: number },
)
export const appConnectionsPage = recordOf<AppConnectionsPage>(
  {
    connections: listOf(appConnection),
    catalog: orEmpty(recordOf<CatalogEntry>({ toolkit: filledText, name: text }, {})),
  },
  { can_manage: flag, pagination },
)

const policy = recordOf<VersionedPolicy>({ version: number }, {})
export const device = recordOf<Device>(
  { id: filledText },
  {
    name: text,
    control_delivery_policy: policy,
    control_spawn_policy: policy,
    project_visibility: policy,
    user_browser_access: present,
  },
)
export const devicesPage = recordOf<DevicesPage>({ devices: listOf(device) }, { next_cursor: text })

export const deviceGrant = recordOf<DeviceGrant>({ id: filledText, revision: number, capabilities: anything }, {})
export const deviceGrantsAnswer = recordOf<DeviceGrantsAnswer>(
  { grants: listOf(deviceGrant), active_grants: listOf(deviceGrant), agent_choices: listOf(listedRecord) },
  { all_agents_access: flag, next_cursor: text },
)

export const controlOperation = recordOf<DeviceControlOperation>({ id: filledText, state: text }, {})
export const operationAnswer = recordOf<OperationAnswer>({ operation: controlOperation }, {})

export const workflowProposal = recordOf<WorkflowProposal>(
  { id: filledText, digest: text, path: text, definition: object },
  {
    base_digest: text,
    name: text,
    pipeline_checkpoints: object,
    pipeline_commands: object,
    native_rows: listOf(object),
    starts: recordOf<NonNullable<WorkflowProposal['starts']>>({}, { on: flag }),
    saved: recordOf<NonNullable<WorkflowProposal['saved']>>(
      { at: text, by: recordOf<{ readonly kind: string; readonly name: string }>({ kind: text, name: text }, {}) },
      {},
    ),
    can_save: flag,
    can_manage: flag,
    can_set_trigger: flag,
    can_revise: flag,
    trigger_error: text,
    error: text,
    stale: flag,
    runs_on_earlier_version: number,
    agent_steps: recordOf<NonNullable<WorkflowProposal['agent_steps']>>(
      { model: orNull(text), reasoning: orNull(text) },
      { reasoning_mixed: flag },
    ),
    model_choices: listOf(object),
    reasoning_choices: listOf(text),
  },
)
