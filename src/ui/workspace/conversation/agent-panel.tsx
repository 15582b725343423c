import { AgentInspector, type AgentInspectorProps } from '#ui/agent/inspector/agent-inspector.tsx'
import { AgentHost } from './agent-host.tsx'
import { useSelectedAgent } from './use-selected-agent.ts'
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
