/** These texts are stored in cache files, so their form is fixed. */

export const mainConversation = 'main'

export function conversationKey(agentId: string, conversationId: string = mainConversation): string {
  return JSON.stringify([agentId, conversationId])
}

export function workspaceViewKey(agentId: string, conversationId: string = mainConversation): string {
  return conversationId === mainConversation ? agentId : conversationKey(agentId, conversationId)
}

export function cacheScopeKey(userId: string, organizationId: string): string {
  return JSON.stringify([userId, organizationId])
}
