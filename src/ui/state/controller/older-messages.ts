import { errorText } from '#shared/api-error.ts'
import type { ConversationClient, ConversationRecord } from '../conversation/types.ts'
import { saveRecentConversation } from './open-conversation.ts'
import type { ControllerState } from './state.ts'

/** A page may hold nothing that is shown, so a few more are read then. */
const maxPages = 8
/** Whoever has missed even more does not wait for all of it. */
const maxGapLoads = 10

/** True when the conversation has grown at its beginning. */
export async function loadOlderPages(
  client: ConversationClient,
  readPage: (cursor: string) => Promise<ConversationRecord>,
  signal: AbortSignal,
): Promise<boolean> {
  const loadedCount = (): number => client.getSnapshot().conversation.messages.length
  const before = loadedCount()
  const used = new Set<string>()
  while (used.size < maxPages && loadedCount() === before) {
    const cursor = client.getSnapshot().conversation.older_cursor
    if (!cursor || used.has(cursor)) break
    const page = await readPage(cursor)
    if (signal.aborted) return false
    if (!client.prependHistory(page, cursor)) break
    used.add(cursor)
  }
  return used.size > 0
}

export async function loadOlder(state: ControllerState): Promise<void> {
  const { conversation, agentId, cache } = state
  const { organizationId, conversationId, page, loadingOlder } = state.getSnapshot()
  if (!conversation || !cache || agentId === null || organizationId === null || !page?.selected_agent) return
  if (loadingOlder || !conversation.client.getSnapshot().conversation.older_cursor) return
  const { client, signal } = conversation
  const read = (cursor: string) => state.api.conversations.read({ organizationId, agentId, conversationId, cursor })
  state.publish({ loadingOlder: true, olderError: null })
  let olderError: string | null = null
  try {
    let hasLoaded = await loadOlderPages(client, read, signal)
    for (let loads = 1; hasLoaded && client.hasGap() && loads < maxGapLoads; loads++)
      hasLoaded = await loadOlderPages(client, read, signal)
    if (hasLoaded && !signal.aborted) saveRecentConversation(state)
  } catch (error) {
    olderError = errorText(error, 'Older messages could not be loaded.')
  }
  if (!signal.aborted) state.publish({ loadingOlder: false, olderError })
}
