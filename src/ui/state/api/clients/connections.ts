import type { JsonObject } from '#shared/checks.ts'
import type { AppConnection, AppConnectionsPage } from '../records.ts'
import { type ApiRequest, idempotent, inOrganization } from '../request.ts'

export interface AuthorizeOptions {
  readonly callback?: string
  readonly enableForAgent?: string
}

interface ConnectionAnswer {
  readonly connection: AppConnection
}

/** Absent when nothing needs authorizing. */
export interface AuthorizationAnswer {
  readonly redirect_url?: string | null
}

const authorizeBody = ({ callback, enableForAgent }: AuthorizeOptions) => ({
  ...(callback && { callback }),
  ...(enableForAgent && { enable_for_agent: enableForAgent }),
})

function createConnectionsApi(
  request: ApiRequest,
  base: 'agent_integrations' | 'agent_connections',
  syncBody?: object,
) {
  const one = (organizationId: string, id: string) => ({ organization_id: organizationId, id })
  return {
    async create(organizationId: string, toolkit: string, name: string) {
      const body = { toolkit, name }
      const answer = await request<ConnectionAnswer>(`POST /${base}`, inOrganization(organizationId), { body })
      return answer.connection
    },

    authorize: (organizationId: string, id: string, options: AuthorizeOptions = {}) =>
      request<AuthorizationAnswer>(`POST /${base}/{id}/authorize`, one(organizationId, id), {
        body: authorizeBody(options),
      }),

    async sync(organizationId: string, id: string) {
      const answer = await request<ConnectionAnswer>(`POST /${base}/{id}/sync`, one(organizationId, id), {
        body: syncBody,
      })
      return answer.connection
    },

    remove: (organizationId: string, id: string) => request<unknown>(`DELETE /${base}/{id}`, one(organizationId, id)),
  }
}

/** The organization's accounts. */
export function createStoreApi(request: ApiRequest) {
  return {
    ...createConnectionsApi(request, 'agent_integrations', {}),

    list: (organizationId: string, cursor?: string | null) =>
      request<AppConnectionsPage>('GET /agent_integrations', inOrganization(organizationId), { query: { cursor } }),

    enableable: (organizationId: string) =>
      request<AppConnectionsPage>('GET /agent_integrations', inOrganization(organizationId), {
        query: { enableable: true, limit: 100 },
      }),

    async createCustomMcp(organizationId: string, key: string, body: JsonObject) {
      const answer = await request<ConnectionAnswer>(
        'POST /agent_integrations/custom_mcp',
        inOrganization(organizationId),
        { headers: idempotent(key), body },
      )
      return answer.connection
    },
  }
}

/** The person's own accounts. */
export function createPersonalConnectionsApi(request: ApiRequest) {
  return {
    ...createConnectionsApi(request, 'agent_connections'),

    disconnect: (organizationId: string, connectionId: string) =>
      request<unknown>('POST /agent_connections/{id}/disconnect', {
        organization_id: organizationId,
        id: connectionId,
      }),
  }
}
