import { useMemo } from 'react'
import { EmptyState } from '#ui/base/kit/empty-state.tsx'
import { Workflow } from '#ui/base/kit/icons/registry.ts'
import { useWorkspace } from '#ui/state/workspace-context.ts'
import { usePanelHost } from '../../panel/panel-host.ts'
import { AgentRoutines } from './routines.tsx'
import { AgentWorkflows } from './agent-workflows.tsx'

/** What the agent of the side panel does by itself. */
export function AutomationsView() {
  const { organizationId, agent, data, openLink } = usePanelHost()
  const { api } = useWorkspace()
  const { id: agentId, name } = agent
  const access = useMemo(
    () => ({ api: api.conversations, call: { organizationId, agentId }, openLink, signIn: data.queryClient }),
    [api, organizationId, agentId, openLink, data],
  )
  return (
    <AgentWorkflows
      access={access}
      footer={<AgentRoutines />}
      empty={
        <EmptyState
          size="sm"
          icon={Workflow}
          title="No workflows yet"
          description={`Ask ${name} to save a repeatable task as a workflow.`}
        />
      }
    />
  )
}
