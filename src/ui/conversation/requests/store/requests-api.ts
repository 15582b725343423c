import type { ApiClient } from '#ui/state/api/api-client.ts'
import type { InteractionSelection, SavedInteractionOperation } from './types.ts'

/** What the store asks of the service about one conversation. Records come unchecked. */
export interface RequestsApi {
  /** Without ids, the skills that other agents offer. */
  batch(requestIds: readonly string[] | undefined, signal: AbortSignal): Promise<readonly unknown[]>
  read(requestId: string, signal: AbortSignal): Promise<unknown>
  send(requestId: string, operation: SavedInteractionOperation): Promise<unknown>
  connect(requestId: string, revision: number): Promise<{ interaction: unknown; redirect_url: string | null }>
  /** Runs the listener each time the service can be reached again. */
  onLineBack(listener: () => void): () => void
}

export function createRequestsApi(client: ApiClient['interactions'], selection: InteractionSelection): RequestsApi {
  return {
    batch: async (requestIds, signal) => {
      const { interactions } = await client.batch({ ...selection, ...(requestIds && { requestIds }), signal })
      return interactions
    },
    read: (requestId, signal) => client.read({ ...selection, requestId, signal }),
    send: (requestId, { operation, key, body }) =>
      operation === 'respond'
        ? client.respond({ ...selection, requestId, key, body: { ...body, answer: { ...body.answer } } })
        : client.cancel({ ...selection, requestId, key, body }),
    connect: (requestId, revision) => client.connect({ ...selection, requestId, expectedRevision: revision }),
    onLineBack: client.onLineBack,
  }
}
