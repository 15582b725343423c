import { mainConversation } from '#shared/keys.ts'
import { focusComposer } from '#ui/conversation/composer/composer-focus.ts'
import type { SelectAgentOptions, WorkspaceController, WorkspaceSnapshot } from '#ui/state/controller/types.ts'
import { centreViewOf } from '../centre-view.ts'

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

export type OpenConversationOptions = Pick<SelectAgentOptions, 'seeksRequest'>

/** Fills the centre with a conversation. */
export function openConversation(
  workspace: WorkspaceController,
  agentId: string,
  conversationId: string = mainConversation,
  options: OpenConversationOptions = {},
): void {
  // One with Codex stands in the place of its agent's.
  if (workspace.getShellSnapshot().hostedCodex) workspace.showHostedCodex(agentId, null)
  const snapshot = workspace.getShellSnapshot()
  // Opened anew, it would be read again, and the uploads of its composer would end.
  const isThere = isShown(snapshot, agentId, conversationId) && conversationError(snapshot) === null
  if (!isThere) void workspace.selectAgent(agentId, { ...options, conversationId })
}

/** Takes the person to a conversation, ready to write. */
export function showConversation(...[workspace, agentId, ...rest]: Parameters<typeof openConversation>): void {
  openConversation(workspace, agentId, ...rest)
  focusComposer(agentId)
}
