import { AgentDocuments } from '../../documents/agent-documents.tsx'
import { usePanelAgent } from '../../panel/use-panel-agent.ts'
import { PublishedSites } from './published-sites.tsx'
import { SavedFiles } from './saved-files.tsx'

/** What the agent made. */
export function AgentLibrary() {
  const { agent } = usePanelAgent()
  return (
    <div className="flex flex-col gap-6 px-2 pt-2">
      {agent.runtime_version === 'v2' && <PublishedSites />}
      <AgentDocuments />
      <SavedFiles />
    </div>
  )
}
