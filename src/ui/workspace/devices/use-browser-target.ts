import type { BrowserTarget } from '#ui/base/shell/settings-dialogs.ts'
import { useShell } from '#ui/state/workspace-context.ts'

/** The agent that is open, when this person may decide how it reaches the web. */
export function useBrowserTarget(): BrowserTarget | undefined {
  const agent = useShell(({ page }) => page?.selected_agent)
  const organizationId = useShell((snapshot) => snapshot.organizationId)
  const generation = useShell(({ session }) => session.navigationGeneration)
  if (agent?.can_manage !== true || organizationId === null || generation === undefined) return undefined
  return { name: agent.name, request: { organizationId, agentId: agent.id, generation } }
}
