import { type ThreadRequest, threadRequest, threadToOpen } from '#ui/agent/threads/thread-requests.ts'
import type { SidePanel } from './side-panel.ts'

/** Takes the person to the threads of an agent, and to one of them. */
export function openThreads(panel: Pick<SidePanel, 'openView'>, agentId: string, show: ThreadRequest['show']): void {
  threadRequest.set({ agentId, show })
  panel.openView('threads', agentId)
}

/** Takes the person to what a helper of the agent does. */
export function openSubagent(
  panel: Pick<SidePanel, 'openView'>,
  agentId: string,
  { id, title, active, updated_at }: SubagentRow,
): void {
  openThreads(panel, agentId, threadToOpen(id, { title, kind: 'subagent', updated_at, has_active_run: active }))
}

interface SubagentRow {
  readonly id: string
  readonly title: string
  readonly active: boolean
  readonly updated_at?: string
}
