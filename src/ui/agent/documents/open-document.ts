import { keptUnder } from '#ui/base/common/kept-state.ts'
import { documentSource } from '#ui/conversation/documents/frame/document-source.ts'
import { openDocuments } from '#ui/conversation/documents/frame/open-documents.ts'
import type { DocumentPage } from '#ui/state/api/clients/documents.ts'
import type { WorkspaceAccess } from '#ui/state/workspace-context.ts'
import { panelExit } from '../panel/panel-exit.ts'
import type { PanelHost } from '../panel/panel-host.ts'

type Place = Pick<PanelHost, 'organizationId' | 'documentPlace'> & { readonly agent: { readonly name: string } }

/** Shows the page in the side panel, once the document that is open there may go. */
export function openDocument(
  { workspace, api }: WorkspaceAccess,
  { organizationId, agent, documentPlace }: Place,
  page: DocumentPage,
): void {
  if (documentPlace === null) return
  const { me } = workspace.getShellSnapshot()
  const userId = () => {
    const { session } = workspace.getShellSnapshot()
    return session.state === 'signed_in' ? session.userId : null
  }
  const viewerId = userId()
  /** Null while somebody else is signed in. */
  const unfinished = () => {
    const shown = workspace.getShellSnapshot()
    return userId() === viewerId && shown.organizationId === organizationId ? shown.data?.unfinished : null
  }
  const source = documentSource({
    documents: api.documents,
    organizationId,
    page,
    viewer: { id: me?.id ?? documentPlace, name: me?.name?.trim() || 'Someone' },
    isViewerSignedIn: () => userId() === viewerId,
    agentName: agent.name,
    kept: keptUnder(`document:${page.artefact.id}:`, unfinished),
  })
  if (openDocuments.getSnapshot().get(documentPlace)?.source.id === source.id) return
  panelExit.leave(() => openDocuments.open(documentPlace, source))
}
