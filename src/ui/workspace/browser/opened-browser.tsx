import { lazy, Suspense, useEffect, useMemo } from 'react'
import type { InspectorViewKey } from '#ui/agent/panel/views.ts'
import { keepFocusInside } from '#ui/base/common/keep-focus.ts'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { ErrorBoundary } from '#ui/base/kit/error-boundary.tsx'
import { useRow } from '#ui/state/cache/use-collection.ts'
import { useShell, useWorkspace } from '#ui/state/workspace-context.ts'
import { onlyOnePane, paneElementIds } from '../chrome/pane-limits.ts'
import { useMediaQuery } from '../chrome/use-media-query.ts'
import { focusWhenReady, shownElement } from '#ui/base/common/focus-when-ready.ts'
import { useSidePanel } from '../side-panel/side-panel-context.ts'
import type { BrowserOpening } from './browser-aside.ts'
import { useBrowserAside } from './browser-context.ts'

const ConversationBrowser = lazy(async () => ({
  default: (await import('#ui/agent/computer/pane/conversation-browser.tsx')).ConversationBrowser,
}))

function useConversationObscured(isObscured: boolean): void {
  const { workspace } = useWorkspace()
  useEffect(() => {
    if (!isObscured) return
    workspace.setConversationObscured(true)
    return () => workspace.setConversationObscured(false)
  }, [workspace, isObscured])
}

/** The pane itself. It stays while another one is in its place. */
export function OpenedBrowser({ opening, isShown }: { opening: BrowserOpening; isShown: boolean }) {
  const { isExpanded } = opening
  const { api } = useWorkspace()
  const aside = useBrowserAside()
  const organizationId = useShell((snapshot) => snapshot.organizationId)
  const data = useShell((snapshot) => snapshot.data)
  const agent = useRow(data?.agents, opening.agentId)?.value
  const navigationGeneration = useShell(({ session }) => session.navigationGeneration)
  const isWorking = useShell(({ conversation }) => conversation?.active ?? false)
  const isAlone = useMediaQuery(onlyOnePane)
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
      ref={keepFocusInside}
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
    const view = (name: InspectorViewKey) => () => {
      sidePanel.showView(name)
      sidePanel.open()
    }
    return {
      openLibrary: view('library'),
      openThreads: view('threads'),
      openApps: () => workspace.setAppsOpen(true),
    }
  }, [workspace, sidePanel])
}
