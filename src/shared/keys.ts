import { filledText, parseJson } from './readers.ts'

/** These texts are stored in cache files, so their form is fixed. */

export const mainConversation = 'main'

export function conversationKey(agentId: string, conversationId: string = mainConversation): string {
  return JSON.stringify([agentId, conversationId])
}

/** What a conversation key names; null for any other value. */
export function readConversationKey(key: unknown): { agentId: string; conversationId: string } | null {
  const parts = typeof key === 'string' ? parseJson(key) : null
  if (!Array.isArray(parts) || parts.length !== 2) return null
  const [agentId, conversationId] = parts.map(filledText)
  return agentId && conversationId ? { agentId, conversationId } : null
}

export function workspaceViewKey(agentId: string, conversationId: string = mainConversation): string {
  return conversationId === mainConversation ? agentId : conversationKey(agentId, conversationId)
}

export function cacheScopeKey(userId: string, organizationId: string): string {
  return JSON.stringify([userId, organizationId])
}
