import { workspaceViewKey } from '#shared/keys.ts'
import type { WorkspaceCache } from '#ui/state/cache/types.ts'
import { useRow } from '#ui/state/cache/use-collection.ts'
import { openSubagent } from '../side-panel/open-threads.ts'
import { useSidePanel } from '../side-panel/side-panel-context.ts'
import { threadRecords } from './open-rows.ts'
import { ThreadsMenu } from './threads-menu.tsx'
import { useSubagentActivityOf } from './use-subagents.ts'

export interface ConversationThreadsProps {
  data: WorkspaceCache
  agentId: string
  conversationId: string
}

/** What the agent has begun in the open conversation. Until that is known, as it was last: so nothing in the header moves. */
export function ConversationThreads({ data, agentId, conversationId }: ConversationThreadsProps) {
  const panel = useSidePanel()
  const now = useSubagentActivityOf(agentId, conversationId)
  const lastRows = useRow(data.activityThreads, workspaceViewKey(agentId, conversationId))?.rows
  if (now?.accessDenied) return null
  return (
    <ThreadsMenu
      rows={threadRecords(now && !now.unavailable ? now.rows : lastRows) ?? []}
      onOpen={(row) => openSubagent(panel, agentId, row)}
      onOpenAll={() => panel.openView('threads')}
    />
  )
}
