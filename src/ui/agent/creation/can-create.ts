import type { WorkspaceSnapshot } from '#ui/state/controller/types.ts'

/** Whether the person may create agents in the organization that is shown. */
export const canCreateAgents = ({ page }: Pick<WorkspaceSnapshot, 'page'>): boolean =>
  page?.creation_enabled === true && (page.runtime_versions?.includes('v2') ?? false)
