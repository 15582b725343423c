import { useEffect, useMemo, useState } from 'react'
import { mainConversation } from '#shared/keys.ts'
import { useCreate } from '#ui/agent/creation/use-create.ts'
import type { AgentThread } from '#ui/state/api/clients/threads.ts'
import { pageBridge } from '#ui/base/common/page-bridge.ts'
import { centreViewOf, conversationContentOf } from '../centre-view.ts'
import { useOpenSettings } from '#ui/base/shell/settings-dialogs.ts'
import { useRoster } from '#ui/state/cache/use-collection.ts'
import { useBrowserState } from '../browser/browser-context.ts'
import { newThreadForm } from '../conversation/new-thread-button.tsx'
import { useShowConversation } from '../conversation/use-show-conversation.ts'
import { useSelectedAgent } from '../conversation/use-selected-agent.ts'
import { hasLocalView, useLocalAgents } from '../local-agent/local-agents.ts'
import { toggleStore } from '../store/close-store.ts'
import { onlyOnePane } from '../chrome/pane-limits.ts'
import { useMediaQuery } from '../chrome/use-media-query.ts'
import { openThreads } from '../side-panel/open-threads.ts'
import { useSidePanel, useSidePanelView } from '../side-panel/side-panel-context.ts'
import { shownLocalAgentId } from '../scope.ts'
import { useShell, useWorkspace } from '#ui/state/workspace-context.ts'
import { CommandMenu, type CommandMenuProps } from './command-menu.tsx'

export interface ConnectedCommandMenuProps extends Pick<CommandMenuProps, 'open' | 'onOpenChange' | 'earlyKeys'> {
  isSidebarCollapsed: boolean
  toggleSidebar: () => void
}

/** The command menu with everything that the workspace can do right now. */
export function ConnectedCommandMenu({ toggleSidebar, ...props }: ConnectedCommandMenuProps) {
  const { workspace } = useWorkspace()
  const showConversation = useShowConversation()
  const roster = useRoster(useShell((snapshot) => snapshot.data))
  const local = useLocalAgents()
  const selectedLocalId = useShell(shownLocalAgentId)
  const hostedAgent = useSelectedAgent()
  const selectedAgent = selectedLocalId === null ? hostedAgent : null
  const conversationId = useShell((snapshot) => snapshot.conversationId)
  const threads = useRecentThreads(props.open ? selectedAgent?.id : undefined)
  const openSettings = useOpenSettings('appearance')
  const agents = useMemo(() => roster.map(({ agent }) => agent), [roster])
  const newOrlet = useCreate()
  const isReady = useShell(({ data }) => data !== null)
  const toggleMissionControl = () => workspace.setMissionControlOpen(!workspace.getShellSnapshot().missionControlOpen)
  const hasConversation = useShell(
    (snapshot) =>
      snapshot.conversation !== null &&
      centreViewOf(snapshot) === 'conversation' &&
      conversationContentOf(snapshot) === 'conversation',
  )
  const sidePanel = useSidePanel()
  const panelState = useSidePanelView()
  const { opening: browser, isShown: hasBrowser } = useBrowserState()
  // Where there is no room beside them, the panel and the browser cover the conversation and its button.
  const isAlone = useMediaQuery(onlyOnePane)
  const isCoveredByBrowser = hasBrowser && (isAlone || browser?.isExpanded === true)
  const isConversationHidden = isCoveredByBrowser || (isAlone && panelState?.open === true)

  const newThread = () =>
    selectedLocalId !== null
      ? local?.newConversation.set(true)
      : isConversationHidden && selectedAgent
        ? openThreads(sidePanel, selectedAgent.id, 'form')
        : newThreadForm.set(true)

  return (
    <CommandMenu
      {...props}
      agents={agents}
      localAgents={local?.agents}
      selectedLocalId={selectedLocalId}
      selectedAgent={selectedAgent}
      conversationId={conversationId}
      threads={threads}
      isSidePanelOpen={panelState?.open}
      hasSideView={selectedLocalId === null ? undefined : hasLocalView}
      platform={pageBridge.appInfo?.platform}
      commands={{
        openAgent: showConversation,
        ...(local && { openLocalAgent: local.open }),
        openThread: (threadId) => selectedAgent && showConversation(selectedAgent.id, threadId),
        toggleSidebar,
        ...(isReady && { toggleMissionControl }),
        openSettings,
        ...(isReady && { toggleStore: () => toggleStore(workspace) }),
        ...((selectedLocalId !== null || (hasConversation && selectedAgent)) && { newThread }),
        ...(newOrlet && { newOrlet }),
        ...(panelState && { showSideView: sidePanel.openView, closeSidePanel: sidePanel.close }),
      }}
    />
  )
}

const noThreads: readonly AgentThread[] = []

/** Read anew each time that the menu opens. */
function useRecentThreads(agentId: string | undefined): readonly AgentThread[] {
  const { workspace, api } = useWorkspace()
  const [read, setRead] = useState<{ readonly agentId: string; readonly threads: readonly AgentThread[] } | null>(null)
  useEffect(() => {
    const { organizationId } = workspace.getShellSnapshot()
    if (agentId === undefined || organizationId === null) return
    const end = new AbortController()
    api.conversations.threads({ organizationId, agentId, conversationId: mainConversation, signal: end.signal }).then(
      ({ threads }) => {
        if (!end.signal.aborted) setRead({ agentId, threads })
      },
      // The menu does without them.
      () => undefined,
    )
    return () => end.abort()
  }, [workspace, api, agentId])
  return read && read.agentId === agentId ? read.threads : noThreads
}
