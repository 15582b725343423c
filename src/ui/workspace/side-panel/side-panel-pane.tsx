import { lazy, Suspense, useMemo, useSyncExternalStore } from 'react'
import { PanelHostProvider } from '#ui/agent/panel/panel-host.ts'
import { ErrorBoundary } from '#ui/base/kit/error-boundary.tsx'
import { paneElementIds } from '../chrome/pane-limits.ts'
import { PaneResizeHandle } from '../chrome/pane-resize-handle.tsx'
import { focusComposer } from '../conversation/composer-focus.ts'
import { useSelectedAgent } from '../conversation/use-selected-agent.ts'
import { openLink } from '../links/open-link.ts'
import { useShell, useWorkspace } from '../workspace-context.ts'
import { useSidePanel, useSidePanelView } from './side-panel-context.ts'

const AgentInspector = lazy(async () => ({
  default: (await import('#ui/agent/panel/agent-inspector.tsx')).AgentInspector,
}))

/** The pane at the right of the conversation. The divider must be a child of the layout. */
export function SidePanelPane() {
  const state = useSidePanelView()
  const data = useShell((snapshot) => snapshot.data)
  if (!state?.open) return null
  return (
    <>
      <PaneResizeHandle
        pane="inspector"
        label="Resize side panel"
        onResize={(width) => void data?.savePanelWidth('inspector', width).catch(() => undefined)}
      />
      <Pane />
    </>
  )
}

function Pane() {
  const panel = useSidePanel()
  const state = useSidePanelView()
  const remembered = useSyncExternalStore(panel.remembered.subscribe, panel.remembered.getSnapshot)
  const host = useHost()
  if (!state || !host) return null
  const close = () => {
    panel.close()
    document.querySelector<HTMLElement>(`[aria-controls="${paneElementIds.inspector}"]`)?.focus()
  }
  return (
    <aside
      id={paneElementIds.inspector}
      tabIndex={-1}
      aria-labelledby={`agent-inspector-title-${host.agent.id}`}
      onKeyDown={(event) => {
        // A field inside keeps its Escape, and what is typed in it.
        if (event.key !== 'Escape' || event.defaultPrevented || event.target !== event.currentTarget) return
        event.stopPropagation()
        close()
      }}
      className="my-2 me-2 flex w-(--desktop-inspector-custom,25rem) min-w-88 shrink-0 flex-col overflow-hidden rounded-xl border border-sheet-edge bg-bg outline-none"
    >
      <ErrorBoundary onClose={close}>
        <PanelHostProvider value={host}>
          <Suspense>
            <AgentInspector view={state.tab} remembered={remembered} />
          </Suspense>
        </PanelHostProvider>
      </ErrorBoundary>
    </aside>
  )
}

function useHost() {
  const { workspace } = useWorkspace()
  const panel = useSidePanel()
  const agent = useSelectedAgent()
  const data = useShell((snapshot) => snapshot.data)
  const organizationId = useShell((snapshot) => snapshot.organizationId)
  const conversationId = useShell((snapshot) => snapshot.conversationId)
  return useMemo(() => {
    if (!agent || !data || organizationId === null) return null
    return {
      data,
      organizationId,
      agent,
      conversationId,
      showView: panel.showView,
      close: panel.close,
      openConversation(id: string) {
        void workspace.selectAgent(agent.id, { conversationId: id })
        focusComposer()
      },
      openLink,
      tryInComposer(text: string) {
        workspace.setComposer(agent.id, (draft) => ({
          ...draft,
          text: draft.text.trim() ? `${draft.text.trimEnd()}\n${text}` : text,
        }))
        focusComposer()
      },
    }
  }, [workspace, panel, agent, data, organizationId, conversationId])
}
