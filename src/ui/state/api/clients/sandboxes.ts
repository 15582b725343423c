import type { JsonObject } from '#shared/checks.ts'
import { machineIntegration, machineProfile } from '../computer-records.ts'
import type { AgentCall, ApiRequest, OrganizationCall } from '../request.ts'

export function createSandboxesApi(request: ApiRequest) {
  return {
    create: ({ body, ...call }: OrganizationCall & { readonly body: JsonObject }) =>
      request('POST /sandbox_integrations', call, machineIntegration, { body }),

    settings: (call: AgentCall) => request('GET /agents/{agentId}/orlet/sandbox', call, machineProfile),

    select: ({
      body,
      ...call
    }: AgentCall & {
      readonly body: { readonly integration_id: string | null; readonly expected_generation: string | number }
    }) => request('PUT /agents/{agentId}/orlet/sandbox', call, machineProfile, { body }),
  }
}
