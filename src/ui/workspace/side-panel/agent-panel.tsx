import { AgentInspector, type AgentInspectorProps } from '#ui/agent/inspector/agent-inspector.tsx'
import { useSelectedAgent } from '../conversation/use-selected-agent.ts'
import { AgentHost } from './agent-host.tsx'
import { useStartedThreads } from './use-started-threads.ts'

/** The side panel of the selected hosted agent. */
export function AgentPanel(props: AgentInspectorProps) {
  useStartedThreads(useSelectedAgent()?.id)
  return (
    <AgentHost>
      <AgentInspector {...props} />
    </AgentHost>
  )
}
