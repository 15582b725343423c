import type { ApiClient } from '#ui/state/api/api-client.ts'
import type { WorkspaceCache } from '#ui/state/cache/types.ts'
import type { ActivitySnapshot } from './activity-records.ts'
import { loadAgentIntegrations, loadAutomationActivity } from './load-activity.ts'

export interface ActivityScope {
  readonly api: ApiClient
  readonly data: WorkspaceCache
  readonly organizationId: string
  readonly agentId: string
}

/** What was read so lately counts as new. */
const freshMs = 20_000

export const readPullRequests = ({ api, data, ...call }: ActivityScope): Promise<unknown> =>
  data.queryClient.fetchQuery({
    staleTime: freshMs,
    queryKey: ['pull-requests', call.organizationId, call.agentId],
    queryFn: ({ signal }) => api.sidebar.pullRequests({ ...call, signal }),
  })

export type ActivityExtras = Pick<ActivitySnapshot, 'workflows' | 'automations' | 'integrations'>

const extrasKey = ({ organizationId, agentId }: ActivityScope) => ['agent-activity', organizationId, agentId]

export const knownExtras = (scope: ActivityScope): ActivityExtras | undefined =>
  scope.data.queryClient.getQueryData(extrasKey(scope))

export const readExtras = (scope: ActivityScope): Promise<ActivityExtras> => {
  const { api, data, ...call } = scope
  return data.queryClient.fetchQuery({
    staleTime: freshMs,
    queryKey: extrasKey(scope),
    async queryFn({ signal }) {
      const [automations, integrations] = await Promise.all([
        loadAutomationActivity(api, { ...call, signal }),
        loadAgentIntegrations(api, { ...call, signal }),
      ])
      return { ...automations, ...integrations }
    },
  })
}

/** For somebody who is about to look. */
export function prepareActivity(scope: ActivityScope): void {
  readPullRequests(scope).catch(() => undefined)
  readExtras(scope).catch(() => undefined)
}
