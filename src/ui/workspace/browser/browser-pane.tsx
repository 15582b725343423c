import { useEffect, useRef } from 'react'
import { normalizeWebUrl } from '#shared/web-address.ts'
import { lateComponent } from '#ui/base/common/late-component.tsx'
import { useShell, useWorkspace } from '#ui/state/workspace-context.ts'
import { onlyOnePane } from '../chrome/pane-limits.ts'
import { PaneResizeHandle } from '../chrome/pane-resize-handle.tsx'
import { useMediaQuery } from '../chrome/use-media-query.ts'
import { useSidePanelView } from '../side-panel/side-panel-context.ts'
import { shownLocalAgentId } from '../scope.ts'
import { useBrowserAside, useBrowserState } from './browser-context.ts'
import { followLocalRequests } from './local-requests.ts'

const OpenedBrowser = lateComponent(async () => (await import('./opened-browser.tsx')).OpenedBrowser)

/** For what stands beside the browser: a narrow window has room for only one of them. */
export const besideBrowser = 'has-[~[data-browser]]:min-w-100 max-[999px]:has-[~[data-browser]]:hidden'

/** The pane at the right of the conversation. The divider must be a child of the layout. */
export function BrowserPane() {
  const data = useShell((snapshot) => snapshot.data)
  const aside = useBrowserAside()
  const { opening, isShown } = useBrowserState()
  const isPanelOpen = useSidePanelView()?.open ?? false
  const isAlone = useMediaQuery(onlyOnePane)
  useAgentRequests()

  // Whoever opens the side panel wants that one.
  useEffect(() => {
    if (isPanelOpen && isShown) aside.hide()
  }, [aside, isPanelOpen, isShown])

  if (!opening) return null
  return (
    <>
      {isShown && !isAlone && !opening.isExpanded && (
        <PaneResizeHandle
          pane="browser"
          label="Resize browser"
          onResize={(width) => void data?.savePanelWidth('browser', width).catch(() => undefined)}
        />
      )}
      <OpenedBrowser key={opening.id} fallback={null} opening={opening} isShown={isShown && !isPanelOpen} />
    </>
  )
}

/** An agent may ask the person to look at its computer, or at a page. */
function useAgentRequests(): void {
  const { workspace } = useWorkspace()
  const aside = useBrowserAside()
  const request = useShell(({ conversation }) => conversation?.browser ?? null)
  // What stands beside a Local agent is its own. The request waits until the person comes back.
  const isBehindLocalAgent = useShell((snapshot) => shownLocalAgentId(snapshot) !== null)
  const lastRequests = useRef(new Set<string>())
  useEffect(() => {
    // It is still there when the person comes back to the conversation.
    if (!request || isBehindLocalAgent || lastRequests.current.has(request.id)) return
    lastRequests.current.add(request.id)
    if (request.target === 'agent') aside.open('agent', { location: 'remote' })
    const url = request.target === 'local' && normalizeWebUrl(request.url)
    if (url) aside.open('agent', { location: 'local', url })
  }, [aside, request, isBehindLocalAgent])

  useEffect(() => followLocalRequests(workspace, aside), [workspace, aside])
}
