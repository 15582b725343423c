import type { ConversationClient } from '#ui/state/conversation/types.ts'

type Followed = Pick<
  ConversationClient,
  'getCanonicalMessages' | 'getControlSnapshot' | 'isUpToDate' | 'subscribeCheckpoints'
>

/** The calls with which the agent has begun other conversations. */
const startsOf = (client: Followed): string[] =>
  client
    .getCanonicalMessages()
    .flatMap(({ id, parts }) =>
      (parts ?? []).flatMap((part) =>
        part.type === 'tool_activity' && part.label === 'Start conversation' && part.status === 'completed'
          ? [`${id}:${part.tool_call_id ?? part.id}`]
          : [],
      ),
    )

/** Tells when the agent starts another conversation in this one. */
export function followStartedThreads(client: Followed, onStarted: () => void): () => void {
  const olderCursor = () => client.getControlSnapshot().conversation.older_cursor
  const seen = new Set(startsOf(client))
  let wasUpToDate = client.isUpToDate()
  let lastCursor = olderCursor()
  return client.subscribeCheckpoints(() => {
    const started = startsOf(client).filter((id) => !seen.has(id))
    for (const id of started) seen.add(id)
    // What came before somebody looked is only read now, and so is what an older page holds.
    const isReadLate = !wasUpToDate || olderCursor() !== lastCursor
    wasUpToDate = client.isUpToDate()
    lastCursor = olderCursor()
    if (started.length > 0 && !isReadLate) onStarted()
  })
}
