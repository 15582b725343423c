import { isApiStatus } from '#shared/api-error.ts'
import type { JsonObject } from '#shared/checks.ts'
import { anything, object, or } from '#shared/readers.ts'
import { mergeById } from '../merge-by-id.ts'
import { appConnectionsPage } from '../record-readers.ts'
import type { AppConnectionsPage } from '../records.ts'
import { type AgentCall, type ApiRequest, idempotent } from '../request.ts'

type QueryCall = AgentCall & { readonly query?: Readonly<Record<string, string | boolean | null | undefined>> }
type PostCall = AgentCall & { readonly body: JsonObject }

/** Not every change has something to tell. */
const slackChange = or(object, {})

/** One agent's apps and channels. */
export function createIntegrationsApi(request: ApiRequest) {
  const base = '/agents/{agentId}/orlet'
  return {
    agent: ({ query = {}, ...call }: QueryCall) =>
      request(`GET ${base}/integrations`, call, appConnectionsPage, { query }),

    setEnabled: ({
      connectionId,
      enabled,
      generation,
      ...call
    }: AgentCall & { readonly connectionId: string; readonly enabled: boolean; readonly generation: number }) =>
      request(`POST ${base}/integrations`, call, anything, {
        body: { connection_id: connectionId, enabled, generation },
      }),

    slackChannels: ({ query = {}, ...call }: QueryCall) =>
      request(`GET ${base}/slack/channels`, call, object, { query }),

    updateSlack: ({ key, body, ...call }: PostCall & { readonly key: string }) =>
      request(`POST ${base}/slack`, call, slackChange, { headers: idempotent(key), body }),

    updateSlackApp: ({ body, ...call }: PostCall) => request(`POST ${base}/slack/app`, call, slackChange, { body }),

    updateSlackAsYou: ({ body, ...call }: PostCall) =>
      request(`POST ${base}/slack/as_you`, call, slackChange, { body }),

    emailInbox: (call: AgentCall) => request(`GET ${base}/email`, call, object),

    emailMessage: (call: AgentCall & { readonly messageId: string }) =>
      request(`GET ${base}/email/{messageId}`, call, object),
  }
}

/** All pages of an agent's apps as one; null when the agent has none to show. */
export async function loadAppConnections(
  integrations: Pick<ReturnType<typeof createIntegrationsApi>, 'agent'>,
  { catalogQuery, ...call }: AgentCall & { readonly catalogQuery?: string },
): Promise<AppConnectionsPage | null> {
  try {
    let page = await integrations.agent({ ...call, query: catalogQuery ? { catalog_q: catalogQuery } : {} })
    const catalog = new Map(page.catalog.map((entry) => [entry.toolkit, entry]))
    let connections = mergeById(page.connections)
    const seen = new Set<string>()
    for (let cursor = page.pagination?.next; cursor; cursor = page.pagination?.next) {
      if (seen.has(cursor)) throw new Error('App connection pagination did not advance')
      seen.add(cursor)
      page = await integrations.agent({ ...call, query: { cursor } })
      connections = mergeById(connections, page.connections)
      // Later pages are read without the search, so their catalog would widen the answer.
      if (!catalogQuery) for (const entry of page.catalog) catalog.set(entry.toolkit, entry)
    }
    return { ...page, catalog: [...catalog.values()], connections }
  } catch (error) {
    if (isApiStatus(error, 404)) return null
    throw error
  }
}
