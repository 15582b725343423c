import { type ThreadRequest, threadRequest } from '#ui/agent/threads/thread-requests.ts'
import type { SidePanel } from './side-panel.ts'

/** Takes the person to the threads of an agent, and to one of them. */
export function openThreads(panel: Pick<SidePanel, 'openView'>, agentId: string, show: ThreadRequest['show']): void {
  threadRequest.set({ agentId, show })
  panel.openView('threads', agentId)
}
