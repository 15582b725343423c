import type { JsonObject } from '#shared/checks.ts'
import { type ApiRequest, inOrganization, ofAgent } from '../request.ts'

export interface SandboxSettings {
  readonly selection: { readonly integration_id: string | null; readonly generation: number } | null
  readonly integrations: readonly { readonly id: string; readonly name: string }[]
  readonly can_manage: boolean
}

export function createSandboxesApi(request: ApiRequest) {
  return {
    create: (organizationId: string, body: JsonObject, signal?: AbortSignal) =>
      request<{ id: string; name: string }>('POST /sandbox_integrations', inOrganization(organizationId), {
        body,
        signal,
      }),

    settings: (organizationId: string, agentId: string, signal?: AbortSignal) =>
      request<SandboxSettings>('GET /agents/{id}/orlet/sandbox', ofAgent(organizationId, agentId), { signal }),

    select: (
      organizationId: string,
      agentId: string,
      body: { readonly integration_id: string | null; readonly expected_generation: number },
      signal?: AbortSignal,
    ) => request<SandboxSettings>('PUT /agents/{id}/orlet/sandbox', ofAgent(organizationId, agentId), { body, signal }),
  }
}
