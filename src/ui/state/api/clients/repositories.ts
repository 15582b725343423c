import type { JsonObject } from '#shared/checks.ts'
import type { RepositoriesValue } from '../records.ts'
import { type ApiRequest, ofAgent } from '../request.ts'

export function createRepositoriesApi(request: ApiRequest) {
  const environment = (
    organizationId: string,
    agentId: string,
    repository: string,
    body: { readonly branch?: string },
    signal?: AbortSignal,
  ) =>
    request<JsonObject>(
      'POST /agents/{id}/orlet/repositories/{repository}/environment',
      { ...ofAgent(organizationId, agentId), repository },
      { body, signal },
    )

  return {
    read: (organizationId: string, agentId: string, search = '', signal?: AbortSignal) =>
      request<RepositoriesValue>('GET /agents/{id}/orlet/repositories', ofAgent(organizationId, agentId), {
        query: { q: search },
        signal,
      }),

    save: (organizationId: string, agentId: string, body: JsonObject, signal?: AbortSignal) =>
      request<RepositoriesValue>('PUT /agents/{id}/orlet/repositories', ofAgent(organizationId, agentId), {
        body,
        signal,
      }),

    prepare: (organizationId: string, agentId: string, repository: string, signal?: AbortSignal) =>
      environment(organizationId, agentId, repository, {}, signal),

    checkBranch: (organizationId: string, agentId: string, repository: string, branch: string, signal?: AbortSignal) =>
      environment(organizationId, agentId, repository, { branch }, signal),
  }
}
