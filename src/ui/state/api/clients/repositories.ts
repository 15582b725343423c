import type { JsonObject } from '#shared/checks.ts'
import { or, recordOf, text } from '#shared/readers.ts'
import { repositoriesValue } from '../record-readers.ts'
import type { AgentCall, ApiRequest } from '../request.ts'

type RepositoryCall = AgentCall & { readonly repository: string }

export interface BranchSetup {
  /** Empty for the default branch. */
  readonly branch: string
  /** Of the thread in which the agent checks it. */
  readonly conversation_id?: string
}

const branchSetup = recordOf<BranchSetup>({ branch: or(text, '') }, { conversation_id: text })
const environmentAnswer = recordOf<{ readonly environment: { readonly setup: BranchSetup } }>(
  { environment: recordOf<{ readonly setup: BranchSetup }>({ setup: branchSetup }, {}) },
  {},
)

export function createRepositoriesApi(request: ApiRequest) {
  const base = '/agents/{agentId}/orlet/repositories'
  const environment = (call: RepositoryCall, body: { readonly branch?: string }) =>
    request(`POST ${base}/{repository}/environment`, call, environmentAnswer, { body })

  return {
    read: ({ search = '', ...call }: AgentCall & { readonly search?: string }) =>
      request(`GET ${base}`, call, repositoriesValue, { query: { q: search } }),

    save: ({ body, ...call }: AgentCall & { readonly body: JsonObject }) =>
      request(`PUT ${base}`, call, repositoriesValue, { body }),

    checkBranch: ({ branch, ...call }: RepositoryCall & { readonly branch: string }) => environment(call, { branch }),
  }
}
