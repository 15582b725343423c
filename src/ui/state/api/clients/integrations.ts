import { isApiStatus } from '#shared/api-error.ts'
import type { JsonObject } from '#shared/checks.ts'
import { mergeById } from '../merge-by-id.ts'
import type { AppConnectionsPage } from '../records.ts'
import { type ApiRequest, idempotent, ofAgent } from '../request.ts'

type Query = Readonly<Record<string, string | boolean | null | undefined>>

/** One agent's apps and channels. */
export function createIntegrationsApi(request: ApiRequest) {
  return {
    agent: (organizationId: string, agentId: string, query: Query = {}, signal?: AbortSignal) =>
      request<AppConnectionsPage>('GET /agents/{id}/orlet/integrations', ofAgent(organizationId, agentId), {
        query,
        signal,
      }),

    setEnabled: (
      organizationId: string,
      agentId: string,
      connectionId: string,
      enabled: boolean,
      generation: number,
      signal?: AbortSignal,
    ) =>
      request<unknown>('POST /agents/{id}/orlet/integrations', ofAgent(organizationId, agentId), {
        body: { connection_id: connectionId, enabled, generation },
        signal,
      }),

    slackChannels: (organizationId: string, agentId: string, query: Query = {}, signal?: AbortSignal) =>
      request<JsonObject>('GET /agents/{id}/orlet/slack/channels', ofAgent(organizationId, agentId), { query, signal }),

    updateSlack: (organizationId: string, agentId: string, key: string, body: JsonObject) =>
      request<JsonObject>('POST /agents/{id}/orlet/slack', ofAgent(organizationId, agentId), {
        headers: idempotent(key),
        body,
      }),

    updateSlackApp: (organizationId: string, agentId: string, body: JsonObject) =>
      request<JsonObject>('POST /agents/{id}/orlet/slack/app', ofAgent(organizationId, agentId), { body }),

    updateSlackAsYou: (organizationId: string, agentId: string, body: JsonObject) =>
      request<JsonObject>('POST /agents/{id}/orlet/slack/as_you', ofAgent(organizationId, agentId), { body }),

    emailInbox: (organizationId: string, agentId: string, signal?: AbortSignal) =>
      request<JsonObject>('GET /agents/{id}/orlet/email', ofAgent(organizationId, agentId), { signal }),

    emailMessage: (organizationId: string, agentId: string, messageId: string, signal?: AbortSignal) =>
      request<JsonObject>(
        'GET /agents/{id}/orlet/email/{message_id}',
        { ...ofAgent(organizationId, agentId), message_id: messageId },
        { signal },
      ),
  }
}

/** All pages of an agent's apps as one; null when the agent has none to show. */
export async function loadAppConnections(
  integrations: Pick<ReturnType<typeof createIntegrationsApi>, 'agent'>,
  organizationId: string,
  agentId: string,
  signal?: AbortSignal,
  catalogQuery?: string,
): Promise<AppConnectionsPage | null> {
  try {
    let page = await integrations.agent(
      organizationId,
      agentId,
      catalogQuery ? { catalog_q: catalogQuery } : {},
      signal,
    )
    const catalog = new Map(page.catalog.map((entry) => [entry.toolkit, entry]))
    let connections = mergeById(page.connections)
    const seen = new Set<string>()
    for (let cursor = page.pagination?.next; cursor; cursor = page.pagination?.next) {
      if (seen.has(cursor)) throw new Error('App connection pagination did not advance')
      seen.add(cursor)
      page = await integrations.agent(organizationId, agentId, { cursor }, signal)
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
