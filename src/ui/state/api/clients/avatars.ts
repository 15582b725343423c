import type { JsonObject } from '#shared/checks.ts'
import { object } from '#shared/readers.ts'
import { type AgentCall, type ApiRequest, idempotent } from '../request.ts'

const query = { style_catalog: 2 }

export function createAvatarsApi(request: ApiRequest) {
  const base = '/agents/{agentId}/avatar'
  return {
    generate: ({ key, body, ...call }: AgentCall & { readonly key: string; readonly body: JsonObject }) =>
      request(`POST ${base}/generate`, call, object, { query, headers: idempotent(key), body }),
  }
}
