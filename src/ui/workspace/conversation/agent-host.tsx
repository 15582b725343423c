import { type ReactNode, useMemo } from 'react'
import { PanelHostProvider } from '#ui/agent/panel/panel-host.ts'
import { useShell, useWorkspace } from '#ui/state/workspace-context.ts'
import { useBrowserAside } from '../browser/browser-context.ts'
import { useOpenLink } from '../browser/document-links.ts'
import { openOutside } from '../browser/open-outside.ts'
import { documentScopeKey } from '../scope.ts'
import { useSidePanel } from '../side-panel/side-panel-context.ts'
import { useClosePanel } from '../side-panel/use-close-panel.ts'
import { useSelectedAgent } from './use-selected-agent.ts'
import { useShowConversation } from './use-show-conversation.ts'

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
  const showConversation = useShowConversation()
  return useMemo(() => {
    if (!agent || !data || organizationId === null) return null
    return {
      data,
      organizationId,
      agent,
      conversationId,
      documentPlace,
      showView: panel.showView,
      close,
      openConversation: (id: string, agentId: string = agent.id) => showConversation(agentId, id),
      openLink,
      openOutside: (url: string) => openOutside(workspace, url),
      openTerminal: () => browser.open('button', { location: 'terminal' }),
      tryInComposer(text: string) {
        workspace.setComposer(agent.id, (draft) => ({
          ...draft,
          text: draft.text.trim() ? `${draft.text.trimEnd()}\n${text}` : text,
        }))
        showConversation(agent.id, conversationId)
      },
    }
  }, [
    workspace,
    panel,
    agent,
    data,
    organizationId,
    conversationId,
    documentPlace,
    openLink,
    browser,
    close,
    showConversation,
  ])
}
