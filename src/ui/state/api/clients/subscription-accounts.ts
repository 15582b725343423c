import type { JsonObject } from '#shared/checks.ts'
import type { ListedRecord, SubscriptionAction, SubscriptionState } from '../records.ts'
import type { ApiRequest } from '../request.ts'

/** What may pass on the connection that only signs in to a provider. */
export function checkProviderSignInAction(action: SubscriptionAction): JsonObject {
  if (action.action_name === 'start') {
    if (action.method === 'openai/openai') throw new Error('Use device-code sign-in.')
    return { action_name: 'start', method: action.method }
  }
  if (action.action_name === 'answer' || action.action_name === 'cancel') return { ...action }
  throw new Error('Only provider sign-in is available here.')
}

export function createSubscriptionAccountsApi(request: ApiRequest) {
  const base = '/api/v1/model_subscription_accounts' as const
  return {
    list: (signal?: AbortSignal) =>
      request<{ accounts: readonly ListedRecord[]; connection_agent?: ListedRecord | null }>(
        `GET ${base}`,
        {},
        {
          signal,
        },
      ),

    saveClaude: (token: string, label?: string, signal?: AbortSignal) =>
      request<unknown>(`POST ${base}`, {}, { body: { action_name: 'claude', token, ...(label && { label }) }, signal }),

    importAccount: (agentId: string, profileId: string, signal?: AbortSignal) =>
      request<unknown>(
        `POST ${base}`,
        {},
        {
          body: { action_name: 'import', agent_id: agentId, profile_id: profileId },
          signal,
        },
      ),

    rename: (accountId: string, label: string, signal?: AbortSignal) =>
      request<ListedRecord>(`PATCH ${base}/{id}`, { id: accountId }, { body: { label }, signal }),

    remove: (accountId: string, signal?: AbortSignal) =>
      request<unknown>(`DELETE ${base}/{id}`, { id: accountId }, { signal }),

    connection: (agentId: string, signal?: AbortSignal) =>
      request<SubscriptionState>(`GET ${base}/connection/{agent_id}`, { agent_id: agentId }, { signal }),

    updateConnection: async (agentId: string, action: SubscriptionAction, signal?: AbortSignal) =>
      request<SubscriptionState>(
        `POST ${base}/connection/{agent_id}`,
        { agent_id: agentId },
        {
          body: checkProviderSignInAction(action),
          signal,
        },
      ),
  }
}
