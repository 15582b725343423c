import { useSyncExternalStore } from 'react'
import type { LocalConversationRecord } from '#shared/local-agents/records.ts'
import type { LocalConversationsStore } from '#ui/state/local-agents/conversations-store.ts'

/** The conversation that the person reads beside the panel. */
export function useSelectedConversation(conversations: LocalConversationsStore): LocalConversationRecord | null {
  const { list, selectedId } = useSyncExternalStore(conversations.subscribe, conversations.getSnapshot)
  return list.find(({ id }) => id === selectedId) ?? null
}
