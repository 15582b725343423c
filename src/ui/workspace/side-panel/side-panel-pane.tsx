import { type ReactNode, useEffect, useMemo, useSyncExternalStore } from 'react'
import type { AgentInspectorProps } from '#ui/agent/inspector/agent-inspector.tsx'
import { panelExit } from '#ui/agent/panel/panel-exit.ts'
import { PanelHostProvider } from '#ui/agent/panel/panel-host.ts'
import { panelViews } from '#ui/agent/inspector/panel-views.ts'
import type { InspectorViewKey } from '#ui/agent/panel/views.ts'
import { keepFocusInside } from '#ui/base/common/keep-focus.ts'
import { lateCode } from '#ui/base/common/late-code.ts'
import { keepsPaneOpen, typedTextProps } from '#ui/base/common/typed-text.ts'
import { ErrorBoundary } from '#ui/base/kit/error-boundary.tsx'
import { useBrowserAside } from '../browser/browser-context.ts'
import { paneElementIds } from '../chrome/pane-limits.ts'
import { PaneResizeHandle } from '../chrome/pane-resize-handle.tsx'
import { focusComposer } from '../conversation/composer-focus.ts'
import { focusWhenReady } from '../conversation/focus-when-ready.ts'
import { useSelectedAgent } from '../conversation/use-selected-agent.ts'
import { showConversation } from '../conversation/show-conversation.ts'
import { useMediaQuery } from '../chrome/use-media-query.ts'
import { useShell, useWorkspace } from '#ui/state/workspace-context.ts'
import { documentScopeKey } from '../scope.ts'
import { useOpenLink } from './document-links.ts'
import { useSidePanel, useSidePanelView } from './side-panel-context.ts'
import { useStartedThreads } from './use-started-threads.ts'

const useInspector = lateCode(() => import('#ui/agent/inspector/agent-inspector.tsx'))

const narrowWindow = '(max-width: 999px)'

const isNarrowWindow = () => matchMedia(narrowWindow).matches

/** For what stands beside the panel: a narrow window has room for only one of them, and a document takes much. */
export const besideSidePanel = 'max-[999px]:has-[~aside]:hidden has-[~aside_[data-shown-document]]:min-w-100'

/** The pane at the right of the conversation. The divider must be a child of the layout. */
export function SidePanelPane() {
  const state = useSidePanelView()
  const data = useShell((snapshot) => snapshot.data)
  const isAlone = useMediaQuery(narrowWindow)
  if (!state?.open) return null
  return (
    <>
      {!isAlone && (
        <PaneResizeHandle
          pane="inspector"
          label="Resize side panel"
          onResize={(width) => void data?.savePanelWidth('inspector', width).catch(() => undefined)}
        />
      )}
      <Pane />
    </>
  )
}

/** Tells the controller while nobody can see the conversation, and takes the focus along. */
function useConversationObscured() {
  const { workspace } = useWorkspace()
  const isObscured = useMediaQuery(narrowWindow)
  useEffect(() => {
    workspace.setConversationObscured(isObscured)
    if (isObscured) document.getElementById(paneElementIds.inspector)?.focus()
    return () => workspace.setConversationObscured(false)
  }, [workspace, isObscured])
}

function Pane() {
  useConversationObscured()
  const panel = useSidePanel()
  const state = useSidePanelView()
  const remembered = useSyncExternalStore(panel.remembered.subscribe, panel.remembered.getSnapshot)
  const host = useHost()
  useStartedThreads(host?.agent.id)
  if (!state || !host) return null
  return (
    <aside
      ref={keepFocusInside}
      id={paneElementIds.inspector}
      tabIndex={-1}
      aria-labelledby={`agent-inspector-title-${host.agent.id}`}
      {...typedTextProps}
      onKeyDown={(event) => {
        if (event.key !== 'Escape' || event.defaultPrevented || keepsPaneOpen(event.currentTarget, event.target)) return
        if (panelExit.isGuarded()) return
        event.stopPropagation()
        host.close()
      }}
      className="my-2 me-2 flex w-(--desktop-inspector-custom,25rem) min-w-88 shrink-0 flex-col has-data-shown-document:w-(--desktop-inspector-custom,48rem) has-data-shown-document:shrink max-[999px]:w-auto max-[999px]:min-w-0 max-[999px]:flex-1 overflow-hidden rounded-xl border border-sheet-edge bg-bg outline-none"
    >
      <ErrorBoundary onClose={host.close}>
        <PanelHostProvider value={host}>
          <Inspector view={state.tab} remembered={remembered} />
        </PanelHostProvider>
      </ErrorBoundary>
    </aside>
  )
}

function Inspector(props: AgentInspectorProps) {
  const code = useInspector(true)
  return code && <code.AgentInspector {...props} />
}

/** Lets a large screen show views of the selected agent. */
export const AgentHost = ({ children }: { children: ReactNode }) => (
  <PanelHostProvider value={useHost()}>{children}</PanelHostProvider>
)

function useHost() {
  const { workspace } = useWorkspace()
  const panel = useSidePanel()
  const agent = useSelectedAgent()
  const data = useShell((snapshot) => snapshot.data)
  const organizationId = useShell((snapshot) => snapshot.organizationId)
  const conversationId = useShell((snapshot) => snapshot.conversationId)
  const documentPlace = useShell(documentScopeKey)
  const openLink = useOpenLink()
  const browser = useBrowserAside()
  return useMemo(() => {
    if (!agent || !data || organizationId === null) return null
    return {
      data,
      organizationId,
      agent,
      conversationId,
      documentPlace,
      hasView: (view: InspectorViewKey) => panelViews[view] !== undefined,
      showView: panel.showView,
      close() {
        panel.close()
        // In a narrow window its button comes back only with the conversation.
        const opener = `[aria-controls="${paneElementIds.inspector}"]`
        focusWhenReady(document.activeElement ?? document.body, () => document.querySelector<HTMLElement>(opener))
      },
      openConversation(id: string) {
        if (isNarrowWindow()) panel.close()
        showConversation(workspace, agent.id, id)
      },
      openLink,
      openTerminal: () => browser.open('button', { location: 'terminal' }),
      tryInComposer(text: string) {
        workspace.setComposer(agent.id, (draft) => ({
          ...draft,
          text: draft.text.trim() ? `${draft.text.trimEnd()}\n${text}` : text,
        }))
        if (isNarrowWindow()) panel.close()
        focusComposer(agent.id)
      },
    }
  }, [workspace, panel, agent, data, organizationId, conversationId, documentPlace, openLink, browser])
}
