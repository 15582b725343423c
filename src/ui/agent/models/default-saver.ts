import type { ApiClient } from '#ui/state/api/api-client.ts'
import type { AgentCall } from '#ui/state/api/request.ts'
import type { ModelSelection } from '#ui/state/delivery/types.ts'
import { createSaveQueue, type SaveQueue } from './save-queue.ts'

interface DefaultModel {
  readonly selection: ModelSelection
  readonly saved: () => void
  readonly failed: () => void
}

export type SaveDefaultModel = (agent: AgentCall, model: DefaultModel) => void

/** Saves which model an agent answers with where nobody has chosen another one. */
export function createModelDefaultSaver(sidebar: Pick<ApiClient['sidebar'], 'updateModel'>): SaveDefaultModel {
  const queues = new Map<string, SaveQueue<DefaultModel>>()

  const createQueue = ({ organizationId, agentId }: AgentCall) =>
    createSaveQueue<DefaultModel>({
      async save({ selection: { provider, model, reasoning = null } }) {
        await sidebar.updateModel({ organizationId, agentId, body: { provider, model, reasoning } })
      },
      onIdle: (succeeded, { saved, failed }) => (succeeded ? saved() : failed()),
      isEqual: ({ selection: a }, { selection: b }) =>
        a.provider === b.provider && a.model === b.model && (a.reasoning ?? null) === (b.reasoning ?? null),
    })

  return (agent, model) =>
    queues
      .getOrInsertComputed(JSON.stringify([agent.organizationId, agent.agentId]), () => createQueue(agent))
      .request(model)
}
