import {
  type Agent,
  createDevice,
  type Device,
  type DeviceGrant,
  mainConversationId,
  type Organization,
  type TeamApp,
  type User,
  type Workspace,
} from '../workspace.ts'
import { createAgent, writeConversation } from './build.ts'
import { createManyAgents, createManyLines, createManyThreads } from './bulk.ts'
import { createDemoAgents } from './agents.ts'
import { createDemoDocuments } from './documents.ts'
import { addDemoWorkflows } from './workflows/index.ts'
import { addTeamThreads } from './team-threads.ts'
import { studioAccounts, ternAccounts } from './app-accounts.ts'
import { createAppCatalog } from './app-catalog.ts'

export interface DemoOptions {
  /** So many agents in all, for measurements. */
  readonly agents?: number
  /** So many messages in the first agent's main conversation. */
  readonly messages?: number
  /** So many threads of the first agent. */
  readonly threads?: number
  /** A workspace where nobody has made an agent yet. */
  readonly empty?: boolean
}

const users: readonly User[] = [
  {
    id: 'usr_ada',
    name: 'Ada Holm',
    email: 'ada@tern.example',
    picture_url: null,
    superadmin: false,
    organizationIds: ['org_tern', 'org_studio'],
  },
  {
    id: 'usr_ines',
    name: 'Ines Falk',
    email: 'ines@tern.example',
    picture_url: null,
    superadmin: false,
    organizationIds: ['org_studio'],
  },
  {
    id: 'usr_noor',
    name: 'Noor Aziz',
    email: 'noor@new.example',
    picture_url: null,
    superadmin: false,
    organizationIds: [],
  },
]

const laptop = (): Device => ({
  ...createDevice({
    id: 'device_registration_ada_laptop',
    name: 'Ada’s laptop',
    platform: 'linux',
    architecture: 'x64',
    channel: 'dev',
    native_device_id: 'ada0'.repeat(16),
  }),
  connection_status: 'offline',
})

const studioId = 'device_registration_ada_studio'

const studio = (): Device => ({
  ...createDevice({
    id: studioId,
    name: 'ada-studio',
    platform: 'linux',
    architecture: 'x64',
    channel: 'release',
    native_device_id: 'ada1'.repeat(16),
  }),
  connection_status: 'connected',
  coding_connection: { status: 'ready', can_retry: false },
  project_visibility: {
    mode: 'selected',
    folders: ['/home/ada/work/ticket-printer', '/home/ada/work/seat-map'],
    version: 3,
  },
  control_delivery_policy: { restricted: true, version: 2 },
  control_spawn_policy: { max_agents: 4, repositories: ['tern/booking', 'tern/printers'], version: 1 },
})

const studioGrant = (
  agent: string,
  principal: string,
  capabilities: DeviceGrant['capabilities'],
  revokedAt: string | null = null,
): DeviceGrant => ({
  id: `device_grant_${agent}_${principal}`,
  deviceId: studioId,
  agent_id: `agent_${agent}`,
  principal_id: `usr_${principal}`,
  capabilities,
  revision: 1,
  revoked_at: revokedAt,
})

const studioGrants = (): DeviceGrant[] => [
  studioGrant('juniper', 'ada', ['files', 'processes', 'harnesses', 'browser', 'computer']),
  studioGrant('ledger', 'ada', ['files'], '2026-05-02T09:00:00Z'),
  studioGrant('kestrel', 'ada', ['processes']),
  studioGrant('kestrel', 'ines', ['files', 'computer']),
]

const teamApps: readonly TeamApp[] = [
  {
    id: 'site_fare_board',
    title: 'Fare board',
    description: 'Today’s fares on one page',
    url: 'https://fares.tern.example/',
    author: { id: 'agent_pricing_watch', name: 'Pricing Watch' },
    can_message_author: true,
    conversation_id: 'main',
    deployments_count: 7,
  },
]

export function createDemoWorkspace(options: DemoOptions = {}): Workspace {
  const images: Workspace['images'] = new Map()
  let agents: Agent[] = options.empty ? [] : createDemoAgents(images)
  addDemoWorkflows(agents)
  if (options.agents !== undefined) agents = createManyAgents(agents, options.agents, images)
  addTeamThreads(agents, images)
  const [first] = agents
  if (first && options.messages !== undefined)
    first.conversations.set(
      mainConversationId,
      writeConversation(first.id, mainConversationId, first.name, createManyLines(options.messages), {
        endedMinutesAgo: 5,
        pictures: images,
      }),
    )
  if (first && options.threads !== undefined)
    for (const thread of createManyThreads(options.threads)) first.conversations.set(thread.id, thread)
  const lantern = createAgent({
    name: 'Paper Lantern',
    role: 'Keeps the studio’s books and its promises',
    preview: 'The March invoices are out',
    avatar: { shape: 'squircle', palette: 'buttercup', topping: 'none' },
  })
  const organizations: Organization[] = [
    {
      id: 'org_tern',
      slug: 'tern',
      name: 'Tern Ferries',
      appAccounts: ternAccounts(),
      appCatalog: createAppCatalog(),
      admins: new Set(['usr_ada']),
      agents,
      devices: [laptop(), studio()],
      deviceGrants: studioGrants(),
      allAgentsAccess: new Set(),
      teamApps,
      documents: createDemoDocuments(),
    },
    {
      id: 'org_studio',
      slug: 'studio',
      name: 'Lantern Studio',
      appAccounts: studioAccounts(),
      appCatalog: createAppCatalog(),
      admins: new Set(['usr_ines']),
      agents: [lantern],
      devices: [],
      deviceGrants: [],
      allAgentsAccess: new Set(),
      teamApps: [],
      documents: [],
    },
  ]
  return { users, organizations, attachments: new Map(), deviceKeys: new Map(), images }
}
