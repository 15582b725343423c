import { type ReactNode, useMemo } from 'react'
import { panelViews } from '#ui/agent/inspector/panel-views.ts'
import { PanelHostProvider } from '#ui/agent/panel/panel-host.ts'
import type { InspectorViewKey } from '#ui/agent/panel/views.ts'
import { useShell, useWorkspace } from '#ui/state/workspace-context.ts'
import { useBrowserAside } from '../browser/browser-context.ts'
import { focusComposer } from '../conversation/composer-focus.ts'
import { openLink as openOutside } from '../conversation/failures.ts'
import { showConversation } from '../conversation/show-conversation.ts'
import { useSelectedAgent } from '../conversation/use-selected-agent.ts'
import { documentScopeKey } from '../scope.ts'
import { useOpenLink } from './document-links.ts'
import { useSidePanel } from './side-panel-context.ts'
import { isNarrowWindow, useClosePanel } from './use-close-panel.ts'

/** Lets views of the selected agent stand in here. */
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
  const close = useClosePanel()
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
      close,
      openConversation(id: string, agentId: string = agent.id) {
        if (isNarrowWindow()) panel.close()
        showConversation(workspace, agentId, id)
      },
      openLink,
      openOutside: (url: string) => openOutside(workspace, url),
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
  }, [workspace, panel, agent, data, organizationId, conversationId, documentPlace, openLink, browser, close])
}
