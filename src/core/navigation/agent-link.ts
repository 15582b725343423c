import type { ConversationTarget } from '#bridge/records.ts'
import { agentIdPattern, organizationIdPattern } from '#shared/id-patterns.ts'
import { mainConversation } from '#shared/keys.ts'

function decodedSegments(path: string): string[] | null {
  try {
    return path.replace(/^\//, '').split('/').map(decodeURIComponent)
  } catch {
    return null
  }
}

/** The conversation that a link of the application's own scheme names, or null. */
export function parseAgentLink(text: string, scheme: string): ConversationTarget | null {
  const url = URL.parse(text)
  if (!url || url.protocol !== `${scheme}:` || url.host !== 'agents') return null
  if (url.username || url.password || url.hash) return null
  const [organizationId, agentId, ...rest] = decodedSegments(url.pathname) ?? []
  if (organizationId === undefined || agentId === undefined || rest.length > 0) return null
  if (!organizationIdPattern.test(organizationId) || !agentIdPattern.test(agentId)) return null
  const query = [...url.searchParams]
  if (query.length > 1 || query.some(([key, value]) => key !== 'conversation' || value !== mainConversation))
    return null
  return { organizationId, agentId, conversationId: 'main' }
}

export function agentLinkFor({ organizationId, agentId }: ConversationTarget, scheme: string): string {
  const path = [organizationId, agentId].map(encodeURIComponent).join('/')
  return `${scheme}://agents/${path}?conversation=main`
}
