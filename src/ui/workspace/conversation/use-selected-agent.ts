import type { AgentSummary } from '#ui/state/api/records.ts'
import { useRow } from '#ui/state/cache/use-collection.ts'
import { useShell } from '#ui/state/workspace-context.ts'

/** The agent whose conversation is open. The roster's record is the newer one: it knows a name that was just changed. */
export function useSelectedAgent(): AgentSummary | null {
  const agent = useShell(({ page }) => page?.selected_agent ?? null)
  const row = useRow(
    useShell(({ data }) => data?.agents),
    agent?.id,
  )
  return row?.value ?? agent
}
