import type { JsonObject } from '#shared/checks.ts'
import { createBridgeSend, type RequestBridge } from './bridge-transport.ts'
import { createAgentsApi } from './clients/agents.ts'
import { createAvatarsApi } from './clients/avatars.ts'
import { createPersonalConnectionsApi, createStoreApi } from './clients/connections.ts'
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
import type { ActivityMarker, AgentSettings, AgentsPage, Me, RosterPage, TeamApp, TeamAppsPage } from './records.ts'
import { createApiRequest, idempotent, inOrganization, ofAgent } from './request.ts'

export type RosterPlacement = { readonly after_id: string } | { readonly before_id: string }

const activityBatchSize = 200

function createConversationsApi(request: ReturnType<typeof createApiRequest>) {
  return {
    ...createInputsApi(request),
    ...createThreadsApi(request),
    ...createCoordinationApi(request),
    ...createWorkflowsApi(request),
  }
}

/** Everything that the page asks of the service. It keeps nothing and tries nothing twice. */
export function createApiClient(bridge: RequestBridge) {
  const request = createApiRequest(createBridgeSend(bridge))

  return {
    conversations: createConversationsApi(request),
    workspace: createWorkspaceApi(request),
    interactions: createInteractionsApi(request),
    agents: createAgentsApi(request),
    avatars: createAvatarsApi(request),
    repositories: createRepositoriesApi(request),
    sidebar: createSidebarApi(request),
    sandboxes: createSandboxesApi(request),
    subscriptionAccounts: createSubscriptionAccountsApi(request),
    store: createStoreApi(request),
    personal: createPersonalConnectionsApi(request),
    integrations: createIntegrationsApi(request),
    documents: createDocumentsApi(request),
    devices: createDevicesApi(request),
    relay: createRelayApi(request, bridge),
    localThread: (organizationId: string, agentId: string, threadId: string) =>
      createLocalThreadApi(request, organizationId, agentId, threadId),
    localThreadAdoption: (organizationId: string, agentId: string) =>
      createLocalThreadAdoptionApi(request, organizationId, agentId),
    client: request,

    me: () => request<Me>('GET /api/v1/me', {}),

    roster: (organizationId: string, cursor?: string | null) =>
      request<RosterPage>('GET /agents/page/roster', inOrganization(organizationId), { query: { cursor } }),

    moveInRoster: (organizationId: string, agentId: string, placement: RosterPlacement) =>
      request.done('PATCH /agents/{id}/roster_position', ofAgent(organizationId, agentId), { body: placement }),

    missionControlRelevance: (organizationId: string, agentIds: readonly string[]) =>
      request<{
        enabled: boolean
        verdicts: readonly { readonly agent_id: string; readonly at: string; readonly needs_you: boolean }[]
      }>('POST /agents/mission_control/relevance', inOrganization(organizationId), { body: { agent_ids: agentIds } }),

    missionControlFeedback: (
      organizationId: string,
      feedback: { readonly agent_id: string; readonly at: string; readonly action: string },
    ) => request.done('POST /agents/mission_control/feedback', inOrganization(organizationId), { body: feedback }),

    async activity(organizationId: string, agentIds: readonly string[]): Promise<Record<string, ActivityMarker>> {
      const markers: Record<string, ActivityMarker> = {}
      for (let start = 0; start < agentIds.length; start += activityBatchSize) {
        const body = { agent_ids: agentIds.slice(start, start + activityBatchSize) }
        const answer = await request<{ agents: Record<string, ActivityMarker> }>(
          'POST /agents/page/activity',
          inOrganization(organizationId),
          { body },
        )
        Object.assign(markers, answer.agents)
      }
      return markers
    },

    page: (organizationId: string, agentId?: string | null, cursor?: string | null) =>
      request<AgentsPage>('GET /agents/page', inOrganization(organizationId), { query: { agent: agentId, cursor } }),

    teamApps: (organizationId: string, cursor?: string | null) =>
      request<TeamAppsPage>('GET /agent_sites', inOrganization(organizationId), { query: { cursor } }),

    teamApp: (organizationId: string, siteId: string) =>
      request<TeamApp>('GET /agent_sites/{id}', ofAgent(organizationId, siteId)),

    teamAppIcon: (organizationId: string, siteId: string) =>
      request<Blob>('GET /agent_sites/{id}/icon', ofAgent(organizationId, siteId), { answer: 'blob' }),

    async teamAppOpened(organizationId: string, siteId: string, view: 'frame' | 'external'): Promise<void> {
      const { response } = await request.result('POST /agent_sites/{id}/opened', ofAgent(organizationId, siteId), {
        headers: idempotent(crypto.randomUUID()),
        body: { surface: 'desktop', view },
        answer: 'text',
      })
      if (response.status < 200 || response.status > 299) throw new Error('Could not record the app opening')
    },

    settings: (organizationId: string, agentId: string) =>
      request<AgentSettings>('GET /agents/{id}/orlet/settings', ofAgent(organizationId, agentId)),

    saveSettings: (organizationId: string, agentId: string, expectedVersion: string, instructions: string) =>
      request<AgentSettings>('PATCH /agents/{id}/orlet/settings', ofAgent(organizationId, agentId), {
        body: { expected_version: expectedVersion, instructions },
      }),

    avatar: (organizationId: string, agentId: string, version: string, asset?: string) =>
      request<Blob>('GET /agents/{id}/avatar', ofAgent(organizationId, agentId), {
        query: { version, asset },
        answer: 'blob',
      }),

    verificationRun: (organizationId: string, projectId: string, runId: string) =>
      request<JsonObject>('GET /verification/projects/{project_id}/runs/{id}/card', {
        ...ofAgent(organizationId, runId),
        project_id: projectId,
      }),
  }
}

export type ApiClient = ReturnType<typeof createApiClient>
