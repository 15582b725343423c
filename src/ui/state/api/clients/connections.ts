import type { JsonObject } from '#shared/checks.ts'
import { anything, filledText, recordOf, text } from '#shared/readers.ts'
import { appConnectionsPage } from '../record-readers.ts'
import type { AppConnection } from '../records.ts'
import { type ApiRequest, idempotent, type OrganizationCall, type PageCall } from '../request.ts'

type ConnectionCall = OrganizationCall & { readonly connectionId: string }

export interface AuthorizeCall extends ConnectionCall {
  readonly callback?: string
  readonly enableForAgent?: string
}

/** Absent when nothing needs authorizing. */
export interface AuthorizationAnswer {
  readonly redirect_url?: string | null
}

/** The lists are read again for the rest. */
type ChangedConnection = Pick<AppConnection, 'id'> & Partial<Pick<AppConnection, 'status'>>
const connectionAnswer = recordOf<{ readonly connection: ChangedConnection }>(
  { connection: recordOf<ChangedConnection>({ id: filledText }, { status: text }) },
  {},
)
const authorizationAnswer = recordOf<AuthorizationAnswer>({}, { redirect_url: text })

export function createConnectionsApi(
  request: ApiRequest,
  base: 'agent_integrations' | 'agent_connections',
  syncBody?: object,
) {
  return {
    async create({ toolkit, name, ...call }: OrganizationCall & { readonly toolkit: string; readonly name: string }) {
      return (await request(`POST /${base}`, call, connectionAnswer, { body: { toolkit, name } })).connection
    },

    authorize: ({ callback, enableForAgent, ...call }: AuthorizeCall) =>
      request(`POST /${base}/{connectionId}/authorize`, call, authorizationAnswer, {
        body: { ...(callback && { callback }), ...(enableForAgent && { enable_for_agent: enableForAgent }) },
      }),

    sync: async (call: ConnectionCall) =>
      (await request(`POST /${base}/{connectionId}/sync`, call, connectionAnswer, { body: syncBody })).connection,

    remove: (call: ConnectionCall) => request(`DELETE /${base}/{connectionId}`, call, anything),
  }
}

/** The organization's accounts. */
export function createStoreApi(request: ApiRequest) {
  return {
    ...createConnectionsApi(request, 'agent_integrations', {}),

    list: ({ cursor, ...call }: OrganizationCall & PageCall) =>
      request('GET /agent_integrations', call, appConnectionsPage, { query: { cursor } }),

    enableable: (call: OrganizationCall) =>
      request('GET /agent_integrations', call, appConnectionsPage, { query: { enableable: true, limit: 100 } }),

    async createCustomMcp({
      key,
      body,
      ...call
    }: OrganizationCall & { readonly key: string; readonly body: JsonObject }) {
      const route = 'POST /agent_integrations/custom_mcp'
      return (await request(route, call, connectionAnswer, { headers: idempotent(key), body })).connection
    },
  }
}
