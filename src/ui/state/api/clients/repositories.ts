import type { JsonObject } from '#shared/checks.ts'
import { object } from '#shared/readers.ts'
import { repositoriesValue } from '../record-readers.ts'
import type { AgentCall, ApiRequest } from '../request.ts'

type RepositoryCall = AgentCall & { readonly repository: string }

export function createRepositoriesApi(request: ApiRequest) {
  const base = '/agents/{agentId}/orlet/repositories'
  const environment = (call: RepositoryCall, body: { readonly branch?: string }) =>
    request(`POST ${base}/{repository}/environment`, call, object, { body })

  return {
    read: ({ search = '', ...call }: AgentCall & { readonly search?: string }) =>
      request(`GET ${base}`, call, repositoriesValue, { query: { q: search } }),

    save: ({ body, ...call }: AgentCall & { readonly body: JsonObject }) =>
      request(`PUT ${base}`, call, repositoriesValue, { body }),

    prepare: (call: RepositoryCall) => environment(call, {}),

    checkBranch: ({ branch, ...call }: RepositoryCall & { readonly branch: string }) => environment(call, { branch }),
  }
}
