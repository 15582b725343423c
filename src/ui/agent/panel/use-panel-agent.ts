import { useMemo } from 'react'
import type { AgentDetail } from '#ui/state/api/records.ts'
import { useRow } from '#ui/state/cache/use-collection.ts'
import { useWorkspace } from '#ui/state/workspace-context.ts'
import { usePanelHost } from './panel-host.ts'

/** The agent of the panel with all that is known of it, and what calls of the service name it by. */
export function usePanelAgent() {
  const { data, organizationId, agent } = usePanelHost()
  const { api, workspace } = useWorkspace()
  const detail = useRow(data.detail(agent.id), agent.id)
  const call = useMemo(() => ({ organizationId, agentId: agent.id }), [organizationId, agent.id])
  return {
    api,
    workspace,
    data,
    call,
    /** The roster's record is the newer one of the two. */
    agent: useMemo((): AgentDetail => ({ ...detail, ...agent }), [detail, agent]),
  }
}
