import type { JsonObject } from '#shared/checks.ts'
import { filledText, number, orEmpty, orFalse, orNull, recordOf, text } from '#shared/readers.ts'
import type { AgentCall, ApiRequest, OrganizationCall } from '../request.ts'

export interface SandboxSettings {
  readonly selection: { readonly integration_id: string | null; readonly generation: number } | null
  readonly integrations: readonly { readonly id: string; readonly name: string }[]
  readonly can_manage: boolean
}

const integration = recordOf<SandboxSettings['integrations'][number]>({ id: filledText, name: text }, {})
const sandboxSettings = recordOf<SandboxSettings>(
  {
    selection: orNull(
      recordOf<NonNullable<SandboxSettings['selection']>>({ integration_id: orNull(text), generation: number }, {}),
    ),
    integrations: orEmpty(integration),
    can_manage: orFalse,
  },
  {},
)

export function createSandboxesApi(request: ApiRequest) {
  return {
    create: ({ body, ...call }: OrganizationCall & { readonly body: JsonObject }) =>
      request('POST /sandbox_integrations', call, integration, { body }),

    settings: (call: AgentCall) => request('GET /agents/{agentId}/orlet/sandbox', call, sandboxSettings),

    select: ({
      body,
      ...call
    }: AgentCall & {
      readonly body: { readonly integration_id: string | null; readonly expected_generation: number }
    }) => request('PUT /agents/{agentId}/orlet/sandbox', call, sandboxSettings, { body }),
  }
}
