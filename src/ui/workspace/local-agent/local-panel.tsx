import { useSyncExternalStore } from 'react'
import type { AgentInspectorProps } from '#ui/agent/inspector/agent-inspector.tsx'
import { useEarlierView } from '#ui/agent/inspector/earlier-view.ts'
import { AgentPanelTabs } from '#ui/agent/inspector/panel-tabs.tsx'
import { LocalPanelView } from '#ui/agent/local/panel/local-panel-view.tsx'
import { lockedViews } from '#ui/agent/local/panel/locked-features.ts'
import { defaultInspectorView } from '#ui/agent/panel/views.ts'
import { ErrorBoundary } from '#ui/base/kit/error-boundary.tsx'
import { VisuallyHidden } from '#ui/base/kit/text.tsx'
import { focusComposer } from '#ui/conversation/composer/composer-focus.ts'
import { useShell } from '#ui/state/workspace-context.ts'
import { shownLocalAgentId } from '../scope.ts'
import { useSidePanel } from '../side-panel/side-panel-context.ts'
import { isNarrowWindow } from '../side-panel/use-close-panel.ts'
import { hasLocalView, useLocalAgents } from './local-agents.ts'
import { openLocalAgent } from './open-agent.ts'

/** The side panel of an agent on this computer. */
export function LocalAgentPanel({ remembered, onClose, ...props }: AgentInspectorProps & { onClose: () => void }) {
  const sidePanel = useSidePanel()
  const local = useLocalAgents()
  const agentId = useShell(shownLocalAgentId)
  const agent = local?.agents.find(({ id }) => id === agentId)
  const open = useSyncExternalStore(openLocalAgent.subscribe, openLocalAgent.getSnapshot)
  const view = hasLocalView(props.view) ? props.view : defaultInspectorView
  const cameFrom = useEarlierView(agentId ?? '', view)
  if (!local || !agent || open?.conversations.agentId !== agent.id) return null
  return (
    <div data-local-agent-surface data-sensitive className="contents">
      <VisuallyHidden as="h2" id={`agent-inspector-title-${agent.id}`}>
        Workspace for {agent.name}
      </VisuallyHidden>
      <AgentPanelTabs
        view={view}
        isOffered={hasLocalView}
        remembered={remembered}
        locked={lockedViews}
        onShow={sidePanel.showView}
        onClose={onClose}
      >
        <ErrorBoundary key={view} title="This view couldn’t open">
          <LocalPanelView
            key={agent.id}
            {...open}
            store={local.store}
            agent={agent}
            view={view}
            cameFrom={cameFrom}
            onShow={sidePanel.showView}
            onOpened={() => {
              if (isNarrowWindow()) sidePanel.close()
              focusComposer(agent.id)
            }}
            onDeleted={focusComposer}
          />
        </ErrorBoundary>
      </AgentPanelTabs>
    </div>
  )
}
