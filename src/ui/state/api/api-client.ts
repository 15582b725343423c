import { TavApiError } from '#shared/api-error.ts'
import { filledText, object, orEmpty, orFalse, recordOf, text } from '#shared/readers.ts'
import { createBridgeSend, type RequestBridge } from './bridge-transport.ts'
import { createAgentsApi } from './clients/agents.ts'
import { createAvatarsApi } from './clients/avatars.ts'
import { createConnectionsApi, createStoreApi } from './clients/connections.ts'
import { createCoordinationApi } from './clients/coordination.ts'
import { createDevicesApi } from './clients/devices.ts'
import { createDocumentsApi } from './clients/documents.ts'
import { createInputsApi } from './clients/inputs.ts'
import { createIntegrationsApi } from './clients/integrations.ts'
import { createInteractionsApi } from './clients/interactions.ts'
import { createLocalThreadAdoptionApi, createLocalThreadApi } from './clients/local-threads.ts'
import { createRelayApi } from './clients/relay.ts'
import { createRepositoriesApi } from './clients/repositories.ts'
import { createSandboxesApi } from './clients/sandboxes.ts'
import { createSidebarApi } from './clients/sidebar.ts'
import { createSubscriptionAccountsApi } from './clients/subscription-accounts.ts'
import { createThreadsApi } from './clients/threads.ts'
import { createWorkflowsApi } from './clients/workflows.ts'
import { createWorkspaceApi } from './clients/workspace.ts'
import { lineOf } from './line.ts'
import { agentSettings, agentsPage, me, rosterPage, teamApp, teamAppsPage } from './record-readers.ts'
import type { ActivityMarker, AgentDetail } from './records.ts'
import {
  type AgentCall,
  type Call,
  createApiRequest,
  idempotent,
  type OrganizationCall,
  type PageCall,
} from './request.ts'

type SiteCall = OrganizationCall & { readonly siteId: string }

export type RosterPlacement = { readonly after_id: string } | { readonly before_id: string }

interface RelevanceAnswer {
  readonly enabled: boolean
  readonly verdicts: readonly { readonly agent_id: string; readonly at: string; readonly needs_you: boolean }[]
}

const relevanceAnswer = recordOf<RelevanceAnswer>(
  {
    enabled: orFalse,
    verdicts: orEmpty(
      recordOf<RelevanceAnswer['verdicts'][number]>({ agent_id: filledText, at: text, needs_you: orFalse }, {}),
    ),
  },
  {},
)

const activityAnswer = recordOf<{ readonly agents: Record<string, ActivityMarker> }>({ agents: object }, {})
const activityBatchSize = 200

function createConversationsApi(request: ReturnType<typeof createApiRequest>) {
  return {
    ...createInputsApi(request),
    ...createThreadsApi(request),
    ...createCoordinationApi(request),
    ...createWorkflowsApi(request),
  }
}

/**
 * Everything that the page asks of the service. It keeps nothing and tries nothing twice. Each call takes one object,
 * from which its path gets what it names.
 */
export function createApiClient(bridge: RequestBridge) {
  const line = lineOf(bridge)
  const request = createApiRequest(line.watch(createBridgeSend(bridge)))

  return {
    conversations: { ...createConversationsApi(request), onLineBack: line.onBack },
    workspace: createWorkspaceApi(request),
    interactions: { ...createInteractionsApi(request), onLineBack: line.onBack },
    agents: createAgentsApi(request),
    avatars: createAvatarsApi(request),
    repositories: createRepositoriesApi(request),
    sidebar: createSidebarApi(request),
    sandboxes: createSandboxesApi(request),
    subscriptionAccounts: createSubscriptionAccountsApi(request),
    store: createStoreApi(request),
    personal: createConnectionsApi(request, 'agent_connections'),
    integrations: createIntegrationsApi(request),
    documents: createDocumentsApi(request),
    devices: createDevicesApi(request),
    relay: createRelayApi(request, bridge),
    localThread: (thread: AgentCall & { readonly threadId: string }) => createLocalThreadApi(request, thread),
    localThreadAdoption: (agent: AgentCall) => createLocalThreadAdoptionApi(request, agent),
    client: request,

    me: (call: Call = {}) => request('GET /api/v1/me', call, me),

    roster: ({ cursor, ...call }: OrganizationCall & PageCall) =>
      request('GET /agents/page/roster', call, rosterPage, { query: { cursor } }),

    moveInRoster: ({ placement, ...call }: AgentCall & { readonly placement: RosterPlacement }) =>
      request.done('PATCH /agents/{agentId}/roster_position', call, { body: placement }),

    missionControlRelevance: ({ agentIds, ...call }: OrganizationCall & { readonly agentIds: readonly string[] }) =>
      request('POST /agents/mission_control/relevance', call, relevanceAnswer, { body: { agent_ids: agentIds } }),

    missionControlFeedback: ({
      feedback,
      ...call
    }: OrganizationCall & {
      readonly feedback: { readonly agent_id: string; readonly at: string; readonly action: string }
    }) => request.done('POST /agents/mission_control/feedback', call, { body: feedback }),

    async activity({
      agentIds,
      ...call
    }: OrganizationCall & { readonly agentIds: readonly string[] }): Promise<Record<string, ActivityMarker>> {
      const markers: Record<string, ActivityMarker> = {}
      for (let start = 0; start < agentIds.length; start += activityBatchSize) {
        const body = { agent_ids: agentIds.slice(start, start + activityBatchSize) }
        Object.assign(markers, (await request('POST /agents/page/activity', call, activityAnswer, { body })).agents)
      }
      return markers
    },

    /** `known`: the last good record of the selected agent, for when its new one cannot be read. */
    page: ({
      agentId,
      cursor,
      known,
      ...call
    }: OrganizationCall &
      PageCall & { readonly agentId?: string | null; readonly known?: AgentDetail | null | undefined }) =>
      request('GET /agents/page', call, agentsPage(known), { query: { agent: agentId, cursor } }),

    teamApps: ({ cursor, ...call }: OrganizationCall & PageCall) =>
      request('GET /agent_sites', call, teamAppsPage, { query: { cursor } }),

    teamApp: (call: SiteCall) => request('GET /agent_sites/{siteId}', call, teamApp),

    teamAppIcon: (call: SiteCall) => request.blob('GET /agent_sites/{siteId}/icon', call),

    async teamAppOpened({ view, ...call }: SiteCall & { readonly view: 'frame' | 'external' }): Promise<void> {
      try {
        await request.done('POST /agent_sites/{siteId}/opened', call, {
          headers: idempotent(crypto.randomUUID()),
          body: { surface: 'desktop', view },
        })
      } catch (error) {
        if (error instanceof TavApiError) throw new Error('Could not record the app opening', { cause: error })
        throw error
      }
    },

    settings: (call: AgentCall) => request('GET /agents/{agentId}/orlet/settings', call, agentSettings),

    saveSettings: ({
      expectedVersion,
      instructions,
      ...call
    }: AgentCall & { readonly expectedVersion: string; readonly instructions: string }) =>
      request('PATCH /agents/{agentId}/orlet/settings', call, agentSettings, {
        body: { expected_version: expectedVersion, instructions },
      }),

    avatar: ({
      version,
      asset,
      ...call
    }: AgentCall & { readonly version: string; readonly asset?: string | undefined }) =>
      request.blob('GET /agents/{agentId}/avatar', call, { query: { version, asset } }),

    verificationRun: (call: OrganizationCall & { readonly projectId: string; readonly runId: string }) =>
      request('GET /verification/projects/{projectId}/runs/{runId}/card', call, object),
  }
}

export type ApiClient = ReturnType<typeof createApiClient>
