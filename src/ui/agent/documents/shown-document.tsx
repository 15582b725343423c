import type { CSSProperties } from 'react'
import { agentColour, AgentAvatar } from '#ui/base/avatars/agent-avatar.tsx'
import { DocumentViewer } from '#ui/conversation/documents/document-viewer.tsx'
import type { OpenDocument } from '#ui/conversation/documents/frame/open-documents.ts'
import { panelExit } from '../panel/panel-exit.ts'
import { usePanelHost } from '../panel/panel-host.ts'

/** The agent's colour, dark enough for white letters. */
const inkOf = (colour: string) => `oklch(from ${colour} 0.52 clamp(0.04, c * 2, 0.16) h)`

/** An open document takes the whole side panel. */
export function ShownDocument({ document }: { document: OpenDocument }) {
  const { agent, openLink } = usePanelHost()
  return (
    <div
      data-shown-document
      style={{ '--doc-agent': inkOf(agentColour(agent)) } as CSSProperties}
      className="flex min-h-0 flex-1 flex-col"
    >
      <DocumentViewer
        key={document.key}
        document={document}
        agentMark={<AgentAvatar agent={agent} className="size-5" />}
        onGuard={panelExit.guard}
        onOpenLink={openLink}
      />
    </div>
  )
}
