import type { LocalHostInput } from '#shared/local-agents/methods.ts'
import { type LocalAgentRecord, readLocalAgent } from '#shared/local-agents/records.ts'
import { filledText, listOf, nullOr } from '#shared/readers.ts'
import { createSnapshotStore, type ReadableStore } from '#shared/snapshot-store.ts'
import type { RosterPlacement } from '#ui/state/api/api-client.ts'
import { ask, type LocalAgentClient, tell } from './client.ts'
import { forgetComposers } from './composer-store.ts'

/** The agents of this computer, for as long as the workspace is open. */
export interface LocalAgentWorkspaceStore extends ReadableStore<readonly LocalAgentRecord[]> {
  readonly client: LocalAgentClient
  start(): Promise<void>
  /** Tells once where the damaged file lies whose agents are missing now. */
  takeDamagedFile(): Promise<string | null>
  saveAgent(input: LocalHostInput<'saveAgent'>): Promise<LocalAgentRecord>
  moveAgent(agentId: string, move: RosterPlacement): Promise<void>
  deleteAgent(agentId: string): Promise<void>
}

export function createLocalAgentWorkspace(client: LocalAgentClient): LocalAgentWorkspaceStore {
  const agents = createSnapshotStore<readonly LocalAgentRecord[]>([])
  const change = (id: string, next: (agent: LocalAgentRecord) => LocalAgentRecord) =>
    agents.set(agents.getSnapshot().map((agent) => (agent.id === id ? next(agent) : agent)))

  function store(record: LocalAgentRecord): void {
    const isKnown = agents.getSnapshot().some(({ id }) => id === record.id)
    if (isKnown) change(record.id, (agent) => ({ ...agent, ...record }))
    else agents.set([...agents.getSnapshot(), record])
  }

  return {
    getSnapshot: agents.getSnapshot,
    subscribe: agents.subscribe,
    client,
    async start() {
      for (const agent of await ask(client, 'roster', undefined, listOf(readLocalAgent))) store(agent)
    },
    takeDamagedFile: () => ask(client, 'takeDamagedFile', undefined, nullOr(filledText)),
    async saveAgent(input) {
      const saved = await ask(client, 'saveAgent', input, readLocalAgent)
      const { id, folder, runtime, instructions } = input
      if (id === undefined) store(saved)
      else {
        // Only what was sent: another view may be changing the rest.
        change(id, (agent) => ({
          ...agent,
          ...(folder !== undefined && { name: saved.name, folder: saved.folder }),
          ...(runtime !== undefined && { runtime: saved.runtime }),
          ...(instructions !== undefined && { instructions: saved.instructions }),
        }))
      }
      return saved
    },
    async moveAgent(agentId, move) {
      const ids = await ask(client, 'moveAgent', { agentId, move }, listOf(filledText))
      const places = new Map(ids.map((id, place) => [id, place]))
      agents.set(
        agents.getSnapshot().map((agent) => {
          const rosterPosition = places.get(agent.id)
          return rosterPosition === undefined ? agent : { ...agent, rosterPosition }
        }),
      )
    },
    async deleteAgent(agentId) {
      await tell(client, 'deleteAgent', { agentId })
      agents.set(agents.getSnapshot().filter(({ id }) => id !== agentId))
      forgetComposers(client, agentId)
    },
  }
}
