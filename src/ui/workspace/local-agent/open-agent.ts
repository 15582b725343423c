import { createHeldText, type HeldText } from '#ui/base/common/held-text.ts'
import { createSnapshotStore } from '#shared/snapshot-store.ts'
import type { LocalAgentWorkspaceStore } from '#ui/state/local-agents/agents-store.ts'
import { createLocalConversations, type LocalConversationsStore } from '#ui/state/local-agents/conversations-store.ts'

/** What the screen of a Local agent shares with its side panel. */
export interface OpenLocalAgent {
  readonly conversations: LocalConversationsStore
  readonly instructions: HeldText
}

export const openLocalAgent = createSnapshotStore<OpenLocalAgent | null>(null)

function createOpenLocalAgent(store: LocalAgentWorkspaceStore, id: string): OpenLocalAgent {
  const saved = () => store.getSnapshot().find((agent) => agent.id === id)?.instructions
  return {
    conversations: createLocalConversations(store.client, id),
    instructions: createHeldText<null>({
      saved() {
        const text = saved()
        return text === undefined ? undefined : { text, version: null }
      },
      // Nobody else changes them.
      refresh: () => Promise.resolve(),
      write: ({ text }) => store.saveAgent({ id, instructions: text }),
    }),
  }
}

const lastOpened = new WeakMap<LocalAgentWorkspaceStore, OpenLocalAgent>()

/** The same as before, unless another agent of this computer was opened since: its screen may only have been covered. */
export function openLocalAgentOf(store: LocalAgentWorkspaceStore, id: string): OpenLocalAgent {
  const last = lastOpened.get(store)
  if (last?.conversations.agentId === id) return last
  const open = createOpenLocalAgent(store, id)
  lastOpened.set(store, open)
  return open
}
