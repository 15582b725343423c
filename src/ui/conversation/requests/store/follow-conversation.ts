import type { ConversationClient, PresentedMessage } from '#ui/state/conversation/types.ts'
import type { InteractionStore } from './types.ts'

const none: readonly string[] = []
const idsByMessage = new WeakMap<PresentedMessage, readonly string[]>()

/** The requests that a message holds. */
export function interactionIdsOf(message: PresentedMessage): readonly string[] {
  if (!message.parts) return none
  let ids = idsByMessage.get(message)
  if (!ids) {
    ids = message.parts.flatMap((part) => (part.type === 'interaction' ? [part.request_id] : []))
    idsByMessage.set(message, ids.length > 0 ? ids : none)
  }
  return ids
}

/** Tells the store which requests the conversation holds, now and as it goes on. Returns what ends that. */
export function trackConversationInteractions(store: InteractionStore, conversation: ConversationClient): () => void {
  let seen: readonly PresentedMessage[] | null = null
  const track = () => {
    const messages = conversation.getCanonicalMessages()
    if (messages === seen) return
    seen = messages
    const ids = new Set<string>()
    for (const message of messages) for (const id of interactionIdsOf(message)) ids.add(id)
    store.track([...ids])
  }
  track()
  return conversation.subscribeCheckpoints(track)
}
