import { useEffect, useLayoutEffect } from 'react'
import type { SnapshotStore } from '#shared/snapshot-store.ts'
import { standingOf } from '#ui/conversation/requests/standing.ts'
import type { InteractionStore, InteractionStoreSnapshot } from '#ui/conversation/requests/store/types.ts'
import type { AgentTranscriptProps } from '#ui/conversation/transcript/view/agent-transcript.tsx'
import type { RowOptions } from '#ui/conversation/transcript/view/transcript-context.ts'
import type { ConversationClient } from '#ui/state/conversation/types.ts'

/** The newest request or run that waits for the person, null as long as one has not been read, and undefined for none. */
function newestWaiting(
  conversation: ConversationClient,
  { entries }: InteractionStoreSnapshot,
): string | null | undefined {
  const parts = conversation.getCanonicalMessages().flatMap((message) => message.parts ?? [])
  for (const part of parts.toReversed()) {
    if (part.type === 'workflow_run' && (part.run?.needs_you || part.run?.can_approve)) return part.run_id
    if (part.type !== 'interaction') continue
    const entry = entries.get(part.request_id)
    const isUnread = !entry || (entry.interaction === null && entry.error === null)
    if (isUnread) return null
    if (standingOf(entry).isAsking) return part.request_id
  }
  return undefined
}

/** What still waits was hardly said longer ago. */
const mostOlderPages = 5

const readerInputs = ['wheel', 'pointerdown', 'keydown'] as const

export interface RequestSeekerProps {
  store: InteractionStore
  conversation: ConversationClient
  sought: SnapshotStore<string | null>
  onSought: RowOptions['onSought']
  onLoadOlder: AgentTranscriptProps['onLoadOlder']
}

/** Looks for what waits in a conversation, until it is there or the reader goes on by themselves. It shows nothing. */
export function RequestSeeker({ store, conversation, sought, onSought, onLoadOlder }: RequestSeekerProps) {
  useLayoutEffect(() => {
    const asked = new Set<string>()
    const look = () => {
      const found = newestWaiting(conversation, store.getSnapshot())
      sought.set(found ?? null)
      const { connection, conversation: record } = conversation.getSnapshot()
      const { older_cursor } = record
      // What comes from the cache may lack the newest request.
      if (found !== undefined || connection !== 'connected') return
      if (!older_cursor || asked.has(older_cursor) || asked.size === mostOlderPages) return
      asked.add(older_cursor)
      onLoadOlder?.()
    }
    look()
    const stops = [store.subscribe(look), conversation.subscribeCheckpoints(look)]
    return () => {
      for (const stop of stops) stop()
      sought.set(null)
    }
  }, [store, conversation, sought, onLoadOlder])
  useEffect(() => {
    const seeking = new AbortController()
    for (const type of readerInputs)
      addEventListener(type, () => onSought?.(), { capture: true, passive: true, signal: seeking.signal })
    return () => seeking.abort()
  }, [onSought])
  return null
}
