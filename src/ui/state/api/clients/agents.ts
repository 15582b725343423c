import type { JsonObject } from '#shared/checks.ts'
import { recordOf } from '#shared/readers.ts'
import { agentDetail } from '../record-readers.ts'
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

const agentAnswer = recordOf<{ readonly agent: AgentDetail }>({ agent: agentDetail }, {})

export function createAgentsApi(request: ApiRequest) {
  return {
    async create({ key, body, ...call }: OrganizationCall & { readonly key: string; readonly body: JsonObject }) {
      const query = { viewer_time_zone: Intl.DateTimeFormat().resolvedOptions().timeZone }
      return (await request('POST /agents', call, agentAnswer, { query, headers: idempotent(key), body })).agent
    },

    async rename({
      name,
      expectedVersion,
      ...call
    }: AgentCall & { readonly name: string; readonly expectedVersion: number }) {
      const body = { name, expected_version: expectedVersion }
      return (await request('PATCH /agents/{agentId}/rename', call, agentAnswer, { body })).agent
    },

    delete: ({ expectedVersion, ...call }: AgentCall & { readonly expectedVersion: number }) =>
      request.done('DELETE /agents/{agentId}', call, { body: { expected_version: expectedVersion } }),

    async share({ expectedVersion, visibility, revokeAccess, keepConnections, teamRole, ...call }: SharingCall) {
      const body = {
        expected_version: expectedVersion,
        visibility,
        ...(revokeAccess && { revoke_access: true }),
        ...(keepConnections && keepConnections.length > 0 && { keep_connections: keepConnections }),
        ...(teamRole && { team_role: teamRole }),
      }
      return (await request('PATCH /agents/{agentId}/sharing', call, agentAnswer, { body })).agent
    },

    shareReview: (call: AgentCall) => request('GET /agents/{agentId}/sharing/review', call, sharingReview),

    async addManager({ userId, ...call }: AgentCall & { readonly userId: string }) {
      const body = { user_id: userId }
      return (await request('POST /agents/{agentId}/managers', call, agentAnswer, { body })).agent
    },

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
