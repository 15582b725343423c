import type { JsonObject } from '#shared/checks.ts'
import { anything, listOf, orNull, recordOf, text } from '#shared/readers.ts'
import { type ApiRequest, type ConversationCall, idempotent } from '../request.ts'

type InteractionCall = ConversationCall & { readonly requestId: string }

export interface InteractionChange {
  readonly conversation_id: string
  readonly expected_revision: number
}

const connectAnswer = recordOf<{ readonly interaction: unknown; readonly redirect_url: string | null }>(
  { interaction: anything, redirect_url: orNull(text) },
  {},
)
const batchAnswer = recordOf<{ readonly interactions: readonly unknown[] }>({ interactions: listOf(anything) }, {})

/** Records come as they are: `parseInteraction` decides what they are worth. */
export function createInteractionsApi(request: ApiRequest) {
  const base = '/agents/{agentId}/orlet/interactions'

  const change =
    <Body extends InteractionChange>(path: 'responses' | 'cancel') =>
    async ({ key, body, ...call }: InteractionCall & { readonly key: string; readonly body: Body }) => {
      if (!call.conversationId || body.conversation_id !== call.conversationId)
        throw new Error('Interaction scope mismatch.')
      return request(`POST ${base}/{requestId}/${path}`, call, anything, { headers: idempotent(key), body })
    }

  return {
    connect: ({ expectedRevision, ...call }: InteractionCall & { readonly expectedRevision: number }) =>
      request(`POST ${base}/{requestId}/connect`, call, connectAnswer, {
        body: { conversation_id: call.conversationId, expected_revision: expectedRevision },
      }),

    async batch({ requestIds, ...call }: ConversationCall & { readonly requestIds?: readonly string[] }) {
      if (!call.conversationId || (requestIds && (requestIds.length < 1 || requestIds.length > 50)))
        throw new Error('A conversation and 1–50 interaction IDs are required.')
      return request(`GET ${base}`, call, batchAnswer, {
        query: { conversation_id: call.conversationId, 'ids[]': requestIds },
      })
    },

    async read(call: InteractionCall) {
      if (!call.conversationId) throw new Error('A conversation is required.')
      return request(`GET ${base}/{requestId}`, call, anything, { query: { conversation_id: call.conversationId } })
    },

    respond: change<InteractionChange & { readonly answer: JsonObject }>('responses'),
    cancel: change('cancel'),
  }
}
