import { mainConversation } from '#shared/keys.ts'
import type { SelectAgentOptions, WorkspaceController, WorkspaceSnapshot } from '#ui/state/controller/types.ts'
import { centreViewOf } from '../centre-view.ts'
import { focusComposer } from './composer-focus.ts'

/** What is wrong with the open conversation. */
export const conversationError = ({ error, conversation }: WorkspaceSnapshot): string | null =>
  error ?? conversation?.error ?? null

function isShown(snapshot: WorkspaceSnapshot, agentId: string, conversationId: string): boolean {
  return (
    centreViewOf(snapshot) === 'conversation' &&
    snapshot.page?.selected_agent?.id === agentId &&
    snapshot.conversationId === conversationId
  )
}

/** Takes the person to a conversation, ready to write. */
export function showConversation(
  workspace: WorkspaceController,
  agentId: string,
  conversationId: string = mainConversation,
  options: Pick<SelectAgentOptions, 'seeksRequest'> = {},
): void {
  const snapshot = workspace.getShellSnapshot()
  // Opened anew, it would be read again, and the uploads of its composer would end.
  const isThere = isShown(snapshot, agentId, conversationId) && conversationError(snapshot) === null
  if (!isThere) void workspace.selectAgent(agentId, { ...options, conversationId })
  focusComposer(agentId)
}
