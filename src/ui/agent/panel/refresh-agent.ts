import type { WorkspaceCache } from '#ui/state/cache/types.ts'

/** Reads the agent again where it is listed and in its own record, after it was changed. */
export async function refreshAgent(data: WorkspaceCache, agentId: string): Promise<void> {
  await Promise.all([
    data.agents.utils.refetch({ throwOnError: true }),
    data.detail(agentId).utils.refetch({ throwOnError: true }),
  ])
}
