import { useCallback, useRef } from 'react'
import { pageBridge } from '#ui/base/common/page-bridge.ts'
import { useWorkspace, type WorkspaceAccess } from '#ui/state/workspace-context.ts'
import { openLink } from '../conversation/failures.ts'
import { documentScopeKey } from '../scope.ts'
import type { SidePanel } from './side-panel.ts'
import { useSidePanel } from './side-panel-context.ts'

export interface DocumentLink {
  readonly organization: string
  readonly reference: string
  readonly version?: number
  readonly file?: string
}

/** What an address of the service says about a document; null for any other address. */
export function parseDocumentLink(address: string, origin: string): DocumentLink | null {
  const url = URL.parse(address)
  if (url?.origin !== origin || url.username || url.password) return null
  const [, organization, reference] = /^\/([a-z][a-z0-9-]*)\/artefacts\/([a-z0-9_-]+)\/?$/.exec(url.pathname) ?? []
  const version = url.searchParams.get('version')
  const file = url.searchParams.get('file')
  if (!organization || !reference) return null
  if (version !== null && !(/^[1-9]\d*$/.test(version) && Number.isSafeInteger(Number(version)))) return null
  return { organization, reference, ...(version && { version: Number(version) }), ...(file && { file }) }
}

async function openDocumentLink(
  access: WorkspaceAccess,
  panel: SidePanel,
  link: DocumentLink,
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

/** Opens documents in the side panel, and everything else in the person's browser. */
export function useOpenLink(): (url: string) => void {
  const access = useWorkspace()
  const panel = useSidePanel()
  const reading = useRef<AbortController | null>(null)
  return useCallback(
    (url) => {
      reading.current?.abort()
      const link = parseDocumentLink(url, pageBridge.appInfo?.apiOrigin ?? '')
      if (!link) return openLink(access.workspace, url)
      const { signal } = (reading.current = new AbortController())
      void openDocumentLink(access, panel, link, signal)
        .catch(() => false)
        .then((isOpen) => isOpen || signal.aborted || openLink(access.workspace, url))
    },
    [access, panel],
  )
}
