import { useMemo } from 'react'
import { isRefusal } from '#shared/api-error.ts'
import { pageBridge } from '#ui/base/common/page-bridge.ts'
import { useWorkspace } from '#ui/state/workspace-context.ts'
import { openConversation } from '../conversation/show-conversation.ts'
import { openThreads } from '../side-panel/open-threads.ts'
import { useSidePanel } from '../side-panel/side-panel-context.ts'

const agentChanged = 'This agent changed. Try again.'

/** What the menu of an agent in the roster does. Each may reject with the sentence that the roster shows. */
export function useRosterActions() {
  const { workspace, api } = useWorkspace()
  const sidePanel = useSidePanel()
  return useMemo(() => {
    return {
      async rename(agentId: string, name: string, version: number): Promise<void> {
        const { organizationId, data } = workspace.getShellSnapshot()
        if (organizationId === null || !data?.agents.has(agentId)) throw new Error(agentChanged)
        const [call] = await Promise.allSettled([
          api.agents.rename({ organizationId, agentId, name, expectedVersion: version }),
        ])
        // After a refusal too: the person then tries again on the agent as it is now.
        await data.agents.utils.refetch()
        if (call.status === 'fulfilled') return
        // Only the answer may have been lost.
        const isRenamed = !isRefusal(call.reason) && data.agents.get(agentId)?.value.name === name
        if (!isRenamed) throw call.reason
      },
      openSettings(agentId: string): void {
        openConversation(workspace, agentId)
        sidePanel.openView('setup', agentId)
      },
      newChat(agentId: string): void {
        openConversation(workspace, agentId)
        openThreads(sidePanel, agentId, 'form')
      },
      async copyLink(agentId: string): Promise<void> {
        if (!pageBridge.copyAgentLink) throw new Error('Links can’t be copied here.')
        await pageBridge.copyAgentLink(agentId)
      },
      async remove(agentId: string): Promise<void> {
        const { data } = workspace.getShellSnapshot()
        const version = data?.agents.get(agentId)?.value.sharing_version
        if (version === undefined) throw new Error(agentChanged)
        await workspace.deleteAgent(agentId, version)
      },
    }
  }, [workspace, api, sidePanel])
}
