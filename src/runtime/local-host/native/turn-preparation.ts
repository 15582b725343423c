import { stat } from 'node:fs/promises'
import type { AgentStore } from '../storage/agents.ts'
import type { Catalog } from '../storage/catalog.ts'
import type { StoredConversation } from '../storage/conversations.ts'

export const isFolder = (path: string): Promise<boolean> =>
  stat(path).then(
    (found) => found.isDirectory(),
    () => false,
  )

/** What a program is told besides what it knows itself. */
export const nameInstructions = (
  agents: AgentStore,
  { agentId, name, instructions }: Pick<StoredConversation, 'agentId' | 'name' | 'instructions'>,
): string => [`The person calls you ${agents.find(agentId)?.name ?? name}.`, instructions].filter(Boolean).join('\n\n')

/** On a full disk the turn goes on, and the next one begins a new native conversation with what was said. */
export function keepForNextTurn(catalog: Catalog, steps: () => void): void {
  try {
    catalog.change(steps)
  } catch (error) {
    console.error(error)
  }
}
