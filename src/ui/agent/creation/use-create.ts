import { useShell, useWorkspace } from '#ui/state/workspace-context.ts'
import { canCreateAgents } from './can-create.ts'

/** Opens the creation. Undefined while the person can create nothing. */
export function useCreate(): (() => void) | undefined {
  const { workspace } = useWorkspace()
  const isHosted = useShell(canCreateAgents)
  const canCreate = useShell(({ data, localAgentsEnabled }) => data !== null && (isHosted || localAgentsEnabled))
  return canCreate ? () => workspace.showCreation(!isHosted) : undefined
}
