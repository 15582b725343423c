import type { LocalBrowserOpenRequest } from '#bridge/records.ts'
import { pageBridge } from '#ui/base/common/page-bridge.ts'
import type { WorkspaceController } from '#ui/state/controller/types.ts'
import { centreViewOf } from '../centre-view.ts'
import { shownLocalAgentId } from '../scope.ts'
import type { BrowserAside } from './browser-aside.ts'

/** So long an agent waits for its conversation to open. */
const patienceMs = 15_000

/** Agents that use the browser on this computer have their pages shown beside their conversation. */
export function followLocalRequests(
  workspace: Pick<WorkspaceController, 'getShellSnapshot' | 'selectAgent'>,
  aside: Pick<BrowserAside, 'open' | 'closeLocal'>,
): () => void {
  const { localBrowser } = pageBridge
  if (!localBrowser) return () => undefined
  let newest: string | null = null
  const isLocalAgentShown = () => shownLocalAgentId(workspace.getShellSnapshot()) !== null
  const isAgentShown = (agentId: string) => {
    const snapshot = workspace.getShellSnapshot()
    return centreViewOf(snapshot) === 'conversation' && snapshot.page?.selected_agent?.id === agentId
  }

  async function open({ id, agentId, conversationId, url, tabId }: LocalBrowserOpenRequest): Promise<void> {
    newest = id
    const late = setTimeout(() => (newest = null), patienceMs)
    try {
      // Whoever writes in a thread of this agent stays there.
      if (!isAgentShown(agentId)) await workspace.selectAgent(agentId, { conversationId })
      // The person may have gone elsewhere meanwhile, where this page does not belong.
      if (newest === id && isAgentShown(agentId)) aside.open('agent', { location: 'local', url, tabId })
    } finally {
      clearTimeout(late)
    }
  }

  const ends = [
    localBrowser.onOpen((request) => {
      // It is repeated until it was answered, which a workspace that is still opening cannot do.
      if (request.id === newest || workspace.getShellSnapshot().page === null) return
      const work = isLocalAgentShown() ? Promise.resolve() : open(request)
      // The agent learns from the tabs whether it appeared.
      const acknowledge = () => localBrowser.shown(request.id).catch(() => undefined)
      void work.then(acknowledge, acknowledge)
    }),
    // Also behind a Local agent, where the tab would stay without its page.
    localBrowser.onClose(({ tabId }) => aside.closeLocal(tabId)),
  ]
  return () => ends.forEach((end) => end())
}
