import type { JsonObject } from '#shared/checks.ts'
import type { AgentDetail, ListedRecord } from '../records.ts'
import { type ApiRequest, idempotent, inOrganization, ofAgent } from '../request.ts'

interface AgentAnswer {
  readonly agent: AgentDetail
}

export interface SharingOptions {
  readonly revokeAccess?: boolean
  readonly keepConnections?: readonly string[]
  readonly teamRole?: string
  readonly signal?: AbortSignal
}

export function createAgentsApi(request: ApiRequest) {
  const change = async (...call: Parameters<typeof request<AgentAnswer>>) => (await request<AgentAnswer>(...call)).agent

  return {
    create: (organizationId: string, key: string, body: JsonObject) =>
      change('POST /agents', inOrganization(organizationId), {
        query: { viewer_time_zone: Intl.DateTimeFormat().resolvedOptions().timeZone },
        headers: idempotent(key),
        body,
      }),

    rename: (organizationId: string, agentId: string, name: string, expectedVersion: number) =>
      change('PATCH /agents/{id}/rename', ofAgent(organizationId, agentId), {
        body: { name, expected_version: expectedVersion },
      }),

    delete: (organizationId: string, agentId: string, expectedVersion: number) =>
      request.done('DELETE /agents/{id}', ofAgent(organizationId, agentId), {
        body: { expected_version: expectedVersion },
      }),

    share: (
      organizationId: string,
      agentId: string,
      expectedVersion: number,
      visibility: string,
      { revokeAccess, keepConnections, teamRole, signal }: SharingOptions = {},
    ) =>
      change('PATCH /agents/{id}/sharing', ofAgent(organizationId, agentId), {
        body: {
          expected_version: expectedVersion,
          visibility,
          ...(revokeAccess && { revoke_access: true }),
          ...(keepConnections && keepConnections.length > 0 && { keep_connections: keepConnections }),
          ...(teamRole && { team_role: teamRole }),
        },
        signal,
      }),

    shareReview: (organizationId: string, agentId: string, signal?: AbortSignal) =>
      request<{ accounts: readonly JsonObject[]; team_accounts_only: boolean }>(
        'GET /agents/{id}/sharing/review',
        ofAgent(organizationId, agentId),
        { signal },
      ),

    addManager: (organizationId: string, agentId: string, userId: string) =>
      change('POST /agents/{id}/managers', ofAgent(organizationId, agentId), { body: { user_id: userId } }),

    removeManager: (organizationId: string, agentId: string, userId: string) =>
      request.done('DELETE /agents/{id}/managers/{user_id}', { ...ofAgent(organizationId, agentId), user_id: userId }),

    managerChoices: (organizationId: string, agentId: string, search: string, signal?: AbortSignal) =>
      request<{ items: readonly ListedRecord[]; has_more: boolean }>(
        'GET /agents/{id}/manager_choices',
        ofAgent(organizationId, agentId),
        { query: { q: search || undefined }, signal },
      ),

    async writePermissions(organizationId: string, agentId: string, signal?: AbortSignal) {
      const answer = await request<{ items: readonly ListedRecord[] }>(
        'GET /agents/{id}/write_permissions',
        ofAgent(organizationId, agentId),
        { signal },
      )
      return answer.items
    },

    revokeWritePermission: (organizationId: string, agentId: string, permissionId: string) =>
      request.done('DELETE /agents/{id}/write_permissions/{write_permission_id}', {
        ...ofAgent(organizationId, agentId),
        write_permission_id: permissionId,
      }),
  }
}
