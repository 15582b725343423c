import type { JsonObject } from '#shared/checks.ts'
import { anything, listOf, recordOf } from '#shared/readers.ts'
import { listedRecord, subscriptionAccount, subscriptionState } from '../record-readers.ts'
import type { ListedRecord, SubscriptionAccount, SubscriptionAction } from '../records.ts'
import type { ApiRequest, Call } from '../request.ts'

interface AccountsAnswer {
  readonly accounts: readonly SubscriptionAccount[]
  readonly connection_agent?: ListedRecord | null
}

const accountsAnswer = recordOf<AccountsAnswer>(
  { accounts: listOf(subscriptionAccount) },
  { connection_agent: listedRecord },
)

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
  const base = '/api/v1/model_subscription_accounts'
  return {
    list: (call: Call = {}) => request(`GET ${base}`, call, accountsAnswer),

    saveClaude: ({ token, label, ...call }: Call & { readonly token: string; readonly label?: string }) =>
      request(`POST ${base}`, call, anything, { body: { action_name: 'claude', token, ...(label && { label }) } }),

    importAccount: ({ agentId, profileId, ...call }: Call & { readonly agentId: string; readonly profileId: string }) =>
      request(`POST ${base}`, call, anything, {
        body: { action_name: 'import', agent_id: agentId, profile_id: profileId },
      }),

    rename: ({ label, ...call }: Call & { readonly accountId: string; readonly label: string }) =>
      request(`PATCH ${base}/{accountId}`, call, anything, { body: { label } }),

    remove: (call: Call & { readonly accountId: string }) => request(`DELETE ${base}/{accountId}`, call, anything),

    connection: (call: Call & { readonly agentId: string }) =>
      request(`GET ${base}/connection/{agentId}`, call, subscriptionState),

    updateConnection: async ({
      action,
      ...call
    }: Call & { readonly agentId: string; readonly action: SubscriptionAction }) =>
      request(`POST ${base}/connection/{agentId}`, call, subscriptionState, {
        body: checkProviderSignInAction(action),
      }),
  }
}
