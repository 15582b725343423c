import { type ComponentProps, useEffect, useLayoutEffect, useMemo, useState, useSyncExternalStore } from 'react'
import type { DesktopBridge } from '#bridge/operations.ts'
import { focusComposer } from '#ui/conversation/composer/composer-focus.ts'
import { createApiClient } from '#ui/state/api/api-client.ts'
import { AvatarImagesProvider } from '#ui/base/avatars/avatar-images.ts'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { lateCode } from '#ui/base/common/late-code.ts'
import { pageBridge } from '#ui/base/common/page-bridge.ts'
import { SignOutButton } from '#ui/base/common/sign-out-button.tsx'
import { ErrorBoundary } from '#ui/base/kit/error-boundary.tsx'
import type { WorkspaceController } from '#ui/state/controller/types.ts'
import { useRow } from '#ui/state/cache/use-collection.ts'
import { narrowWindow, normalizePaneWidths, paneElementIds, paneWidthVariables } from './chrome/pane-limits.ts'
import { createBrowserAside } from './browser/browser-aside.ts'
import { BrowserAsideProvider, useBrowserState } from './browser/browser-context.ts'
import { besideBrowser, BrowserPane } from './browser/browser-pane.tsx'
import { centreViewOf } from './centre-view.ts'
import { PaneResizeHandle } from './chrome/pane-resize-handle.tsx'
import { useBorrowedWidth } from './chrome/use-borrowed-width.ts'
import { useMediaQuery } from './chrome/use-media-query.ts'
import { ConversationSection } from './conversation/conversation-section.tsx'
import { AgentHost } from './conversation/late-agent-host.ts'
import { useUncoverConversation } from './conversation/use-show-conversation.ts'
import { NavigationRail } from './navigation/navigation-rail.tsx'
import { hasControlsInHeader, SidebarToggle } from './navigation/sidebar-toggle.tsx'
import { documentScopeKey, sessionKey } from './scope.ts'
import { besideSidePanel, SidePanelPane } from './side-panel-pane.tsx'
import { sidePanelStore } from './side-panel/memory.ts'
import { createSidePanel } from './side-panel/side-panel.ts'
import { SidePanelProvider, useSidePanelView } from './side-panel/side-panel-context.ts'
import { workspaceScreens } from './screens.ts'
import { closeStore } from './store/close-store.ts'
import { isAnswerAwaited, useAppShortcuts } from './use-app-shortcuts.ts'
import { WorkspaceCommandMenu } from './workspace-command-menu.tsx'
import { useShell, useShellOf, useWorkspace, WorkspaceProvider } from '#ui/state/workspace-context.ts'

export interface DesktopWorkspaceProps {
  workspace: WorkspaceController
  /** Where Windows shows the buttons of the navigation. */
  titleBarSlot?: Element | null
}

/** The first view does without them, and comes sooner. */
const useLocalAgentsCode = lateCode(() => import('./local-agent/started-local-agents.tsx'), { isFirst: true })
const useHostedCodexCode = lateCode(() => import('./hosted-codex/started-hosted-codex.tsx'))
const useDocumentsCode = lateCode(() => import('#ui/conversation/documents/frame/open-documents.ts'), {
  isOptional: true,
})

const platform = pageBridge.appInfo?.platform

/** The one main screen. It shows nothing until somebody is signed in, with an organization. */
export function DesktopWorkspace({ workspace, titleBarSlot }: DesktopWorkspaceProps) {
  const [api] = useState(() => createApiClient(pageBridge as DesktopBridge))
  const access = useMemo(() => ({ workspace, api }), [workspace, api])
  const [sidePanel] = useState(() => createSidePanel(workspace, sidePanelStore))
  const [browser] = useState(() => createBrowserAside(workspace, api, sidePanel))
  const avatars = useShellOf(workspace, ({ data }) => data?.avatars ?? null)
  // Nothing of an earlier person, organization or sign-in may stay on the screen.
  const session = useShellOf(workspace, sessionKey)
  if (session === null) return null
  return (
    <WorkspaceProvider value={access}>
      <AvatarImagesProvider value={avatars}>
        <SidePanelProvider value={sidePanel}>
          <BrowserAsideProvider value={browser}>
            <Layout key={session} titleBarSlot={titleBarSlot} />
          </BrowserAsideProvider>
        </SidePanelProvider>
      </AvatarImagesProvider>
    </WorkspaceProvider>
  )
}

function Layout({ titleBarSlot }: Pick<DesktopWorkspaceProps, 'titleBarSlot'>) {
  const data = useShell((snapshot) => snapshot.data)
  const hasLocalAgents = useShell((snapshot) => snapshot.localAgentsEnabled)
  const local = useLocalAgentsCode()
  const hosted = useHostedCodexCode()
  const uncoverConversation = useUncoverConversation()
  const { collapsed, setCollapsed, isAnimating } = useNavigationCollapse()
  const [isCommandMenuOpen, setIsCommandMenuOpen] = useState(false)
  const toggleSidebar = () => setCollapsed(!collapsed)
  // Whoever just types writes to the agent.
  useEffect(() => focusComposer(), [])
  useEffect(
    () =>
      pageBridge.onNavigation?.(({ target }) => {
        setIsCommandMenuOpen(false)
        if (target) uncoverConversation(target.agentId)
        // A dialog that was open gives its focus back first.
        requestAnimationFrame(() => focusComposer(target?.agentId))
      }),
    [uncoverConversation],
  )
  useAppShortcuts((shortcut) => {
    if (!isCommandMenuOpen && isAnswerAwaited()) return
    // Whatever fills the screen would cover the menu.
    if (document.fullscreenElement) void document.exitFullscreen().catch(() => undefined)
    if (shortcut === 'toggle-sidebar') toggleSidebar()
    else setIsCommandMenuOpen(!isCommandMenuOpen)
  })
  return (
    <Panes data-animating={isAnimating || undefined} data-navigation-collapsed={collapsed || undefined}>
      {hasLocalAgents && local && <local.StartedLocalAgents />}
      {hasLocalAgents && hosted && <hosted.StartedHostedCodex />}
      {!hasControlsInHeader(platform) && (
        <div className="desktop-window-control absolute start-21 top-3 z-32! in-data-navigation-collapsed:start-24">
          <SidebarToggle platform={platform} collapsed={collapsed} onToggle={toggleSidebar} />
        </div>
      )}
      <ErrorBoundary className="w-72 shrink-0 grow-0" actions={() => <SignOutButton />}>
        <NavigationRail collapsed={collapsed} onCollapsedChange={setCollapsed} titleBarSlot={titleBarSlot} />
      </ErrorBoundary>
      <PaneResizeHandle
        pane="navigation"
        label="Resize agents sidebar"
        collapsed={collapsed}
        onCollapsedChange={(next) => setCollapsed(next, false)}
        onResize={(width) => void data?.savePanelWidth('navigation', width).catch(() => undefined)}
      />
      <main className={mergeClassNames('flex min-w-0 flex-1', besideSidePanel, besideBrowser)}>
        <Centre />
      </main>
      <BrowserPane />
      <SidePanelPane />
      <ErrorBoundary
        resetKey={isCommandMenuOpen}
        className="absolute inset-x-0 top-24 z-50 mx-auto w-96 rounded-xl border border-line bg-surface"
        onClose={() => setIsCommandMenuOpen(false)}
      >
        <WorkspaceCommandMenu
          open={isCommandMenuOpen}
          onOpenChange={setIsCommandMenuOpen}
          isSidebarCollapsed={collapsed}
          toggleSidebar={toggleSidebar}
        />
      </ErrorBoundary>
    </Panes>
  )
}

const noSubscription = () => () => undefined

/** Whether a document is open in the side panel, or will be once that opens. */
function useHasDocument(isLibraryOpen: boolean): boolean {
  const documents = useDocumentsCode(isLibraryOpen)?.openDocuments
  const place = useShell(documentScopeKey)
  return useSyncExternalStore(
    documents?.subscribe ?? noSubscription,
    () => place !== null && documents?.getSnapshot().has(place) === true,
  )
}

/** Gives the panes their widths. What stands in them is not rendered again when these change. */
function Panes(props: ComponentProps<'div'>) {
  const data = useShell((snapshot) => snapshot.data)
  const savedWidths = normalizePaneWidths(useRow(data?.panelWidths, 'desktop'))
  const { isShown: hasBrowser } = useBrowserState()
  const panel = useSidePanelView()
  const hasPanel = panel?.open === true
  const borrowedWidth = useBorrowedWidth(hasPanel ? 'inspector' : hasBrowser ? 'browser' : null, savedWidths)
  // A document needs more room than what stood there before.
  const keepsOwnWidth = useHasDocument(hasPanel && panel.tab === 'library') && hasPanel
  return (
    <div
      {...props}
      style={paneWidthVariables(keepsOwnWidth ? savedWidths : { ...savedWidths, ...borrowedWidth })}
      className="relative flex h-full min-h-0 w-full overflow-hidden data-resizing:cursor-col-resize data-resizing:select-none"
    />
  )
}

const LoadingScreen = () => (
  <div role="status" className="grid flex-1 place-items-center text-fg-muted">
    Loading…
  </div>
)

function Centre() {
  const { workspace } = useWorkspace()
  const view = useShell((snapshot) => centreViewOf(snapshot))
  const agentId = useShell(({ page }) => page?.selected_agent?.id)
  const Screen = view === 'conversation' ? undefined : workspaceScreens[view]
  return (
    <>
      {/* Hidden, it keeps the reader's place. */}
      <div className={Screen ? 'hidden' : 'contents'}>
        <ErrorBoundary resetKey={agentId}>
          <ConversationSection />
        </ErrorBoundary>
      </div>
      {Screen && (
        <ErrorBoundary
          resetKey={view}
          {...(view === 'store' && { title: 'The Store couldn’t open', onClose: () => closeStore(workspace) })}
        >
          <AgentHost fallback={null}>
            <Screen fallback={<LoadingScreen />} />
          </AgentHost>
        </ErrorBoundary>
      )}
    </>
  )
}

/** Follows the width of the window, until the person decides otherwise. */
function useNavigationCollapse() {
  const isNarrow = useMediaQuery(narrowWindow)
  const [state, setState] = useState({ isNarrow, collapsed: isNarrow, isAnimating: false })
  if (state.isNarrow !== isNarrow) setState({ isNarrow, collapsed: isNarrow, isAnimating: true })

  useLayoutEffect(() => {
    if (!state.isAnimating) return
    // None run when the rail was as wide already, or when the person wants no motion.
    const running = document.getElementById(paneElementIds.navigation)?.getAnimations() ?? []
    void Promise.allSettled(running.map(({ finished }) => finished)).then(() =>
      // A change in the same frame has a motion of its own, which ends by itself.
      setState((latest) => (latest === state ? { ...state, isAnimating: false } : latest)),
    )
  }, [state])

  return {
    collapsed: state.collapsed,
    /** Under the divider that is dragged, the rail has to follow at once. */
    setCollapsed: (next: boolean, isAnimated = true) =>
      setState({ isNarrow, collapsed: next, isAnimating: isAnimated }),
    isAnimating: state.isAnimating,
  }
}
