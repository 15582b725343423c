import { useSyncExternalStore } from 'react'
import { createSnapshotStore, type SnapshotStore } from '#shared/snapshot-store.ts'
import type { LocalAgentRecord } from '#shared/local-agents/records.ts'
import type { InspectorViewKey } from '#ui/agent/panel/views.ts'
import type { LocalAgentWorkspaceStore } from '#ui/state/local-agents/agents-store.ts'

export interface LocalAgentsState {
  readonly store: LocalAgentWorkspaceStore
  readonly agents: readonly LocalAgentRecord[]
  /** They have been read. */
  readonly isReady: boolean
  /** Why they could not be. */
  readonly error: string | null
  retry(): void
  /** What the person should know of them. */
  readonly notice: string | null
  dismissNotice(): void
  /** Takes the person to one of them, ready to write. */
  open(agentId: string): void
  /** Whether the dialog for a new conversation is open. The command menu opens it too. */
  readonly newConversation: SnapshotStore<boolean>
}

/** The agents of this computer. Null until their code has come, and where there are none. */
export const localAgents = createSnapshotStore<LocalAgentsState | null>(null)

/** Whether their side panel has a view: there is nothing to tell of their usage. */
export const hasLocalView = (view: InspectorViewKey) => view !== 'usage'

export const useLocalAgents = () => useSyncExternalStore(localAgents.subscribe, localAgents.getSnapshot)
