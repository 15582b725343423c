import { createSnapshotStore } from '#shared/snapshot-store.ts'
import type { AgentThread } from '#ui/state/api/clients/threads.ts'

/** What the list of an agent's threads is to show once it is there. */
export interface ThreadRequest {
  readonly agentId: string
  /** A thread, the one that changed last, or the form for a new one. */
  readonly show: AgentThread | 'newest' | 'form'
}

/** Whoever sets it also opens the list, which takes it away again. */
export const threadRequest = createSnapshotStore<ThreadRequest | null>(null)

/** A thread of which only this is known yet. */
export const threadToOpen = (id: string, more: Partial<AgentThread> = {}): AgentThread => ({
  id,
  title: 'New thread',
  ...more,
})
