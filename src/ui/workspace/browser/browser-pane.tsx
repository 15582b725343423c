import { lazy, Suspense, useEffect, useMemo, useRef } from 'react'
import { normalizeWebUrl } from '#shared/web-address.ts'
import { panelViews } from '#ui/agent/inspector/panel-views.ts'
import type { InspectorViewKey } from '#ui/agent/panel/views.ts'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { ErrorBoundary } from '#ui/base/kit/error-boundary.tsx'
import { useRow } from '#ui/state/cache/use-collection.ts'
import { useShell, useWorkspace } from '#ui/state/workspace-context.ts'
import { paneElementIds } from '../chrome/pane-limits.ts'
import { PaneResizeHandle } from '../chrome/pane-resize-handle.tsx'
import { useMediaQuery } from '../chrome/use-media-query.ts'
import { focusWhenReady, shownElement } from '../conversation/focus-when-ready.ts'
import { workspaceScreens } from '../screens.ts'
import { useSidePanel, useSidePanelView } from '../side-panel/side-panel-context.ts'
import type { BrowserOpening } from './browser-aside.ts'
import { useBrowserAside, useBrowserState } from './browser-context.ts'
import { followLocalRequests } from './local-requests.ts'

const ConversationBrowser = lazy(async () => ({
  default: (await import('#ui/agent/computer/pane/conversation-browser.tsx')).ConversationBrowser,
}))

const narrowWindow = '(max-width: 999px)'

/** For what stands beside the browser: a narrow window has room for only one of them. */
export const besideBrowser = 'has-[~[data-browser]]:min-w-100 max-[999px]:has-[~[data-browser]]:hidden'

/** The pane at the right of the conversation. The divider must be a child of the layout. */
export function BrowserPane() {
  const data = useShell((snapshot) => snapshot.data)
  const aside = useBrowserAside()
  const { opening, isShown } = useBrowserState()
  const isPanelOpen = useSidePanelView()?.open ?? false
  const isAlone = useMediaQuery(narrowWindow)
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
      <Pane key={opening.id} opening={opening} isShown={isShown && !isPanelOpen} />
    </>
  )
}

/** An agent may ask the person to look at its computer, or at a page. */
function useAgentRequests(): void {
  const { workspace } = useWorkspace()
  const aside = useBrowserAside()
  const request = useShell(({ conversation }) => conversation?.browser ?? null)
  const lastRequests = useRef(new Set<string>())
  useEffect(() => {
    // It is still there when the person comes back to the conversation.
    if (!request || lastRequests.current.has(request.id)) return
    lastRequests.current.add(request.id)
    if (request.target === 'agent') aside.open('agent', { location: 'remote' })
    const url = request.target === 'local' && normalizeWebUrl(request.url)
    if (url) aside.open('agent', { location: 'local', url })
  }, [aside, request])

  useEffect(() => followLocalRequests(workspace, aside), [workspace, aside])
}

function useConversationObscured(isObscured: boolean): void {
  const { workspace } = useWorkspace()
  useEffect(() => {
    if (!isObscured) return
    workspace.setConversationObscured(true)
    return () => workspace.setConversationObscured(false)
  }, [workspace, isObscured])
}

function Pane({ opening, isShown }: { opening: BrowserOpening; isShown: boolean }) {
  const { isExpanded } = opening
  const { api } = useWorkspace()
  const aside = useBrowserAside()
  const organizationId = useShell((snapshot) => snapshot.organizationId)
  const data = useShell((snapshot) => snapshot.data)
  const agent = useRow(data?.agents, opening.agentId)?.value
  const navigationGeneration = useShell(({ session }) => session.navigationGeneration)
  const isWorking = useShell(({ conversation }) => conversation?.active ?? false)
  const isAlone = useMediaQuery(narrowWindow)
  const tools = useHomeTools()
  useConversationObscured(isShown && (isAlone || isExpanded))
  const expansion = useMemo(() => ({ expanded: isExpanded, toggle: aside.toggleExpansion }), [isExpanded, aside])
  if ((!agent && !opening.local) || !data || organizationId === null || navigationGeneration === undefined) return null

  const close = () => {
    aside.close()
    // In a narrow window its button comes back only with the conversation.
    const opener = `[aria-controls="${paneElementIds.browser}"]`
    focusWhenReady(document.activeElement ?? document.body, () => shownElement(opener))
  }
  return (
    <aside
      id={isShown ? paneElementIds.browser : undefined}
      aria-label="Browser"
      hidden={!isShown}
      data-browser={isShown || undefined}
      data-expanded={isExpanded || undefined}
      className={mergeClassNames(
        'desktop-agent-browser my-2 me-2 flex w-(--desktop-browser-custom,40rem) min-w-96 shrink flex-col overflow-hidden rounded-xl border border-sheet-edge bg-bg [&[hidden]]:hidden',
        'max-[999px]:w-auto max-[999px]:min-w-0 max-[999px]:flex-1',
        isExpanded && 'absolute inset-2 z-40 m-0 w-auto',
      )}
    >
      <ErrorBoundary onClose={close}>
        <Suspense>
          <ConversationBrowser
            ref={aside.attach}
            initial={opening.initial}
            api={api.workspace}
            {...{ data, organizationId, navigationGeneration, expansion }}
            tools={opening.local ? noTools : tools}
            agentId={opening.agentId}
            local={opening.local && { threadId: opening.local.threadId, opening: opening.id }}
            working={isWorking}
            shown={isShown}
            canManageAgent={agent?.can_manage === true}
            onClose={close}
          />
        </Suspense>
      </ErrorBoundary>
    </aside>
  )
}

const noTools = {}

/** What of the workspace an empty tab offers. */
function useHomeTools() {
  const { workspace } = useWorkspace()
  const sidePanel = useSidePanel()
  return useMemo(() => {
    const view = (name: InspectorViewKey) =>
      panelViews[name] &&
      (() => {
        sidePanel.showView(name)
        sidePanel.open()
      })
    return {
      openLibrary: view('library'),
      openThreads: view('threads'),
      openApps: workspaceScreens.apps && (() => workspace.setAppsOpen(true)),
    }
  }, [workspace, sidePanel])
}
