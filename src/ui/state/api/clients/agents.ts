import type { JsonObject } from '#shared/checks.ts'
import { filledText, object, or, recordOf } from '#shared/readers.ts'
import type { AgentDetail } from '../records.ts'
import { type AgentCall, type ApiRequest, idempotent, type OrganizationCall } from '../request.ts'
import { managerChoices, sharingReview, writePermissions } from '../sharing-records.ts'

/** An account that the agent may go on using. */
export interface KeptConnection {
  readonly id: string
  readonly generation: number
}

export interface SharingCall extends AgentCall {
  readonly expectedVersion: number
  readonly visibility: 'private' | 'organization'
  readonly revokeAccess?: boolean
  readonly keepConnections?: readonly KeptConnection[]
  readonly teamRole?: string
}

/** Whoever changes an agent reads it anew. */
const change = or(object, {})
const agentAnswer = recordOf<{ readonly agent: Pick<AgentDetail, 'id'> }>(
  { agent: recordOf<Pick<AgentDetail, 'id'>>({ id: filledText }, {}) },
  {},
)

export function createAgentsApi(request: ApiRequest) {
  return {
    async create({ key, body, ...call }: OrganizationCall & { readonly key: string; readonly body: JsonObject }) {
      const query = { viewer_time_zone: Intl.DateTimeFormat().resolvedOptions().timeZone }
      return (await request('POST /agents', call, agentAnswer, { query, headers: idempotent(key), body })).agent
    },

    rename: ({
      name,
      expectedVersion,
      ...call
    }: AgentCall & { readonly name: string; readonly expectedVersion: number }) =>
      request('PATCH /agents/{agentId}/rename', call, change, { body: { name, expected_version: expectedVersion } }),

    delete: ({ expectedVersion, ...call }: AgentCall & { readonly expectedVersion: number }) =>
      request.done('DELETE /agents/{agentId}', call, { body: { expected_version: expectedVersion } }),

    share({ expectedVersion, visibility, revokeAccess, keepConnections, teamRole, ...call }: SharingCall) {
      const body = {
        expected_version: expectedVersion,
        visibility,
        ...(revokeAccess && { revoke_access: true }),
        ...(keepConnections && keepConnections.length > 0 && { keep_connections: keepConnections }),
        ...(teamRole && { team_role: teamRole }),
      }
      return request('PATCH /agents/{agentId}/sharing', call, change, { body })
    },

    shareReview: (call: AgentCall) => request('GET /agents/{agentId}/sharing/review', call, sharingReview),

    addManager: ({ userId, ...call }: AgentCall & { readonly userId: string }) =>
      request('POST /agents/{agentId}/managers', call, change, { body: { user_id: userId } }),

    removeManager: (call: AgentCall & { readonly userId: string }) =>
      request.done('DELETE /agents/{agentId}/managers/{userId}', call),

    managerChoices: ({ search, ...call }: AgentCall & { readonly search: string }) =>
      request('GET /agents/{agentId}/manager_choices', call, managerChoices, { query: { q: search || undefined } }),

    writePermissions: async (call: AgentCall) =>
      (await request('GET /agents/{agentId}/write_permissions', call, writePermissions)).items,

    revokeWritePermission: (call: AgentCall & { readonly permissionId: string }) =>
      request.done('DELETE /agents/{agentId}/write_permissions/{permissionId}', call),
  }
}
