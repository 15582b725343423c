import type { JsonObject } from '#shared/checks.ts'
import { type ApiRequest, idempotent, ofAgent } from '../request.ts'

export interface InteractionScope {
  readonly organizationId: string
  readonly agentId: string
  readonly conversationId: string
}

export interface InteractionChange {
  readonly conversation_id: string
  readonly expected_revision: number
}

/** Records come as they are: `parseInteraction` decides what they are worth. */
export function createInteractionsApi(request: ApiRequest) {
  const of = ({ organizationId, agentId }: InteractionScope, requestId: string) => ({
    ...ofAgent(organizationId, agentId),
    request_id: requestId,
  })
  const one = '/agents/{id}/orlet/interactions/{request_id}' as const

  const change =
    <Body extends InteractionChange>(path: 'responses' | 'cancel') =>
    async (scope: InteractionScope, requestId: string, key: string, body: Body, signal?: AbortSignal) => {
      if (!scope.conversationId || body.conversation_id !== scope.conversationId)
        throw new Error('Interaction scope mismatch.')
      return request<unknown>(`POST ${one}/${path}`, of(scope, requestId), { headers: idempotent(key), body, signal })
    }

  return {
    connect: (scope: InteractionScope, requestId: string, expectedRevision: number, signal?: AbortSignal) =>
      request<{ interaction: unknown; redirect_url: string | null }>(`POST ${one}/connect`, of(scope, requestId), {
        body: { conversation_id: scope.conversationId, expected_revision: expectedRevision },
        signal,
      }),

    async batch(scope: InteractionScope, requestIds?: readonly string[], signal?: AbortSignal) {
      if (!scope.conversationId || (requestIds && (requestIds.length < 1 || requestIds.length > 50)))
        throw new Error('A conversation and 1–50 interaction IDs are required.')
      return request<{ interactions: readonly unknown[] }>(
        'GET /agents/{id}/orlet/interactions',
        ofAgent(scope.organizationId, scope.agentId),
        { query: { conversation_id: scope.conversationId, 'ids[]': requestIds }, signal },
      )
    },

    async read(scope: InteractionScope, requestId: string, signal?: AbortSignal) {
      if (!scope.conversationId) throw new Error('A conversation is required.')
      const query = { conversation_id: scope.conversationId }
      return request<unknown>(`GET ${one}`, of(scope, requestId), { query, signal })
    },

    respond: change<InteractionChange & { readonly answer: JsonObject }>('responses'),
    cancel: change('cancel'),
  }
}
