import { useCallback, useRef } from 'react'
import { type ArtefactLink, parseArtefactLink } from '#shared/web/artefact-link.ts'
import { pageBridge } from '#ui/base/common/page-bridge.ts'
import { useWorkspace, type WorkspaceAccess } from '#ui/state/workspace-context.ts'
import { documentScopeKey } from '../scope.ts'
import { useSidePanel } from '../side-panel/side-panel-context.ts'
import type { SidePanel } from '../side-panel/side-panel.ts'
import { useOpenPage } from './use-open-page.ts'

async function openDocumentLink(
  access: WorkspaceAccess,
  panel: SidePanel,
  link: ArtefactLink,
  signal: AbortSignal,
): Promise<boolean> {
  const { workspace, api } = access
  const snapshot = workspace.getShellSnapshot()
  const { me, organizationId, page: agents } = snapshot
  const documentPlace = documentScopeKey(snapshot)
  const agent = agents?.selected_agent
  const slug = me?.organizations.find(({ id }) => id === organizationId)?.slug
  if (!agent || organizationId === null || documentPlace === null || link.organization !== slug) return false
  const [page, { openDocument }] = await Promise.all([
    api.documents.page({ ...link, organizationId, signal }),
    import('#ui/agent/documents/open-document.ts'),
  ])
  if (page.organization.slug !== slug || page.preview.kind !== 'markdown') return false
  if (signal.aborted || documentScopeKey(workspace.getShellSnapshot()) !== documentPlace) return true
  panel.openView('library')
  openDocument(access, { organizationId, agent, documentPlace }, page)
  return true
}

/** Opens documents in the side panel, and every other page beside the conversation. */
export function useOpenLink(): (url: string) => void {
  const access = useWorkspace()
  const panel = useSidePanel()
  const openPage = useOpenPage()
  const reading = useRef<AbortController | null>(null)
  return useCallback(
    (url) => {
      reading.current?.abort()
      const link = parseArtefactLink(url, pageBridge.appInfo?.apiOrigin ?? '')
      if (!link) return openPage(url)
      const { signal } = (reading.current = new AbortController())
      const place = documentScopeKey(access.workspace.getShellSnapshot())
      const isElsewhere = () => documentScopeKey(access.workspace.getShellSnapshot()) !== place
      void openDocumentLink(access, panel, link, signal)
        .catch(() => false)
        .then((isOpen) => isOpen || signal.aborted || isElsewhere() || openPage(url))
    },
    [access, panel, openPage],
  )
}
