import type { JsonObject } from '#shared/checks.ts'
import { type ApiRequest, idempotent, ofAgent } from '../request.ts'

const query = { style_catalog: 2 }

export function createAvatarsApi(request: ApiRequest) {
  return {
    configuration: (organizationId: string, agentId: string, signal?: AbortSignal) =>
      request<JsonObject>('GET /agents/{id}/avatar/configuration', ofAgent(organizationId, agentId), { query, signal }),

    generate: (organizationId: string, agentId: string, key: string, body: JsonObject, signal?: AbortSignal) =>
      request<JsonObject>('POST /agents/{id}/avatar/generate', ofAgent(organizationId, agentId), {
        query,
        headers: idempotent(key),
        body,
        signal,
      }),

    retry: (organizationId: string, agentId: string, key: string, expectedGeneration: number, signal?: AbortSignal) =>
      request<JsonObject>('POST /agents/{id}/avatar/retry', ofAgent(organizationId, agentId), {
        query,
        headers: idempotent(key),
        body: { expected_generation: expectedGeneration },
        signal,
      }),
  }
}
