import { DocumentsList } from '#ui/conversation/documents/documents-list.tsx'
import { useWorkspace } from '#ui/state/workspace-context.ts'
import { usePanelHost } from '../panel/panel-host.ts'
import { openDocument } from './open-document.ts'

/** The documents of the agent, for its Library. */
export function AgentDocuments() {
  const access = useWorkspace()
  const host = usePanelHost()
  const { organizationId, agent } = host
  return (
    <DocumentsList
      key={`${organizationId}:${agent.id}`}
      documents={access.api.documents}
      organizationId={organizationId}
      agentId={agent.id}
      onOpen={(page) => openDocument(access, host, page)}
    />
  )
}
