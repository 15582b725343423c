import { useEffect, useSyncExternalStore } from 'react'
import { panelExit } from '#ui/agent/panel/panel-exit.ts'
import { keepFocusInside } from '#ui/base/common/keep-focus.ts'
import { lateComponent } from '#ui/base/common/late-component.tsx'
import { keepsPaneOpen, typedTextProps } from '#ui/base/common/typed-text.ts'
import { ErrorBoundary } from '#ui/base/kit/error-boundary.tsx'
import { useShell, useWorkspace } from '#ui/state/workspace-context.ts'
import { onlyOnePane, paneElementIds } from './chrome/pane-limits.ts'
import { PaneResizeHandle } from './chrome/pane-resize-handle.tsx'
import { useMediaQuery } from './chrome/use-media-query.ts'
import { useSelectedAgent } from './conversation/use-selected-agent.ts'
import { shownLocalAgentId, sidePanelKey } from './scope.ts'
import { sidePanelStore } from './side-panel/memory.ts'
import { useSidePanel, useSidePanelView } from './side-panel/side-panel-context.ts'
import { useClosePanel } from './side-panel/use-close-panel.ts'

const AgentPanel = lateComponent(async () => (await import('./conversation/agent-panel.tsx')).AgentPanel)

const LocalAgentPanel = lateComponent(async () => (await import('./local-agent/local-panel.tsx')).LocalAgentPanel, {
  isRare: true,
})

/** For what stands beside the panel, which may have got its width on a larger screen. A narrow one has room for only one. */
export const besideSidePanel = 'has-[~aside:not([hidden])]:min-w-100 max-[999px]:has-[~aside:not([hidden])]:hidden'

/** The pane at the right of the conversation. The divider must be a child of the layout. */
export function SidePanelPane() {
  const state = useSidePanelView()
  const data = useShell((snapshot) => snapshot.data)
  const key = useShell((snapshot) => sidePanelKey(snapshot))
  const isAlone = useMediaQuery(onlyOnePane)
  // Of many agents, those that nobody opens are forgotten first.
  useEffect(() => {
    if (key) sidePanelStore.visit(key)
  }, [key])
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

/** Tells the controller while nobody can see the conversation, and takes the focus from there. */
function useConversationObscured() {
  const { workspace } = useWorkspace()
  const isObscured = useMediaQuery(onlyOnePane)
  useEffect(() => {
    workspace.setConversationObscured(isObscured)
    const { activeElement } = document
    const isLeft = activeElement === document.body || activeElement?.closest('section[data-conversation]')
    if (isObscured && isLeft) document.getElementById(paneElementIds.inspector)?.focus()
    return () => workspace.setConversationObscured(false)
  }, [workspace, isObscured])
}

function Pane() {
  useConversationObscured()
  const panel = useSidePanel()
  const state = useSidePanelView()
  const localAgentId = useShell(shownLocalAgentId)
  const remembered = useSyncExternalStore(panel.remembered.subscribe, panel.remembered.getSnapshot)
  const agent = useSelectedAgent()
  const close = useClosePanel()
  const agentId = localAgentId ?? agent?.id
  if (!state || agentId === undefined) return null
  const views = { fallback: null, view: state.tab, remembered: remembered.get(localAgentId) ?? {} }
  return (
    <aside
      ref={keepFocusInside}
      id={paneElementIds.inspector}
      tabIndex={-1}
      aria-labelledby={`agent-inspector-title-${agentId}`}
      {...typedTextProps}
      onKeyDown={(event) => {
        if (event.key !== 'Escape' || event.defaultPrevented || keepsPaneOpen(event.currentTarget, event.target)) return
        if (panelExit.isGuarded()) return
        event.stopPropagation()
        close()
      }}
      className="my-2 me-2 flex w-(--desktop-inspector-custom,25rem) min-w-88 shrink flex-col has-data-shown-document:w-(--desktop-inspector-custom,48rem) max-[999px]:w-auto max-[999px]:min-w-0 max-[999px]:flex-1 overflow-hidden rounded-xl border border-sheet-edge bg-bg outline-none"
    >
      <ErrorBoundary resetKey={agentId} onClose={close}>
        {localAgentId === null ? <AgentPanel {...views} /> : <LocalAgentPanel {...views} onClose={close} />}
      </ErrorBoundary>
    </aside>
  )
}
