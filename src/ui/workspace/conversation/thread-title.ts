import { useEffect, useState } from 'react'
import type { ApiClient } from '#ui/state/api/api-client.ts'

/** The title of a conversation's thread, read once. Null until it is known, and when it cannot be read. */
export function useThreadTitle(
  { conversations }: ApiClient,
  organizationId: string,
  agentId: string,
  conversationId: string | null,
): string | null {
  const [read, setRead] = useState<{ readonly id: string; readonly title: string } | null>(null)
  useEffect(() => {
    if (conversationId === null) return
    const end = new AbortController()
    conversations.threads({ organizationId, agentId, conversationId, signal: end.signal }).then(
      ({ selected_thread: thread }) => {
        if (!end.signal.aborted && thread?.title) setRead({ id: conversationId, title: thread.title })
      },
      // The button works without the name of where it leads.
      () => undefined,
    )
    return () => end.abort()
  }, [conversations, organizationId, agentId, conversationId])
  return read?.id === conversationId ? read.title : null
}
