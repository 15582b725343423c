import { pause } from '#shared/clock.ts'
import { createApiClient, type RosterPlacement } from '#ui/state/api/api-client.ts'
import type { AgentSummary } from '#ui/state/api/records.ts'
import { reorderRoster } from '#ui/state/cache/roster-moves.ts'
import { createWorkspaceCache } from '#ui/state/cache/workspace-cache.ts'

export const agentOf = (name: string, rest: Partial<AgentSummary> = {}): AgentSummary => ({
  id: `agent_${name.toLowerCase().replaceAll(' ', '_')}`,
  name,
  status: 'active',
  can_manage: true,
  can_delete: true,
  sharing_version: 1,
  ...rest,
})

/** A workspace over a service that keeps its agents in order, and answers as late as it is told to. */
export async function openRoster(first: readonly AgentSummary[]) {
  let agents = [...first]
  const service = {
    delay: (): Promise<void> => pause(0),
    log: [] as string[],
    names: () => agents.map(({ name }) => name),
    change(id: string, change: Partial<AgentSummary>) {
      agents = agents.map((agent) => (agent.id === id ? { ...agent, ...change } : agent))
    },
  }
  const api = createApiClient({
    async request({ method, path, body }) {
      const [, id, action] = /\/agents\/([^/?]+)(?:\/(\w+))?/.exec(path) ?? []
      const input = body === undefined ? {} : (JSON.parse(body) as Record<string, unknown>)
      if (method !== 'GET') service.log.push(`${method} ${id} ${body}`)
      await service.delay()
      const known = agents.find((agent) => agent.id === id)
      let status = 200
      let answer: object = { agents, pagination: {} }
      if (action === 'roster_position') {
        const order = reorderRoster(
          agents.map((agent) => agent.id),
          id!,
          input as unknown as RosterPlacement,
        )
        agents = order.map((next) => agents.find((agent) => agent.id === next)!)
        answer = {}
      } else if (known && input.expected_version !== known.sharing_version) {
        status = 409
        answer = { error: 'Someone else changed this agent. Try again.' }
      } else if (known && action === 'rename') {
        service.change(known.id, { name: String(input.name), sharing_version: known.sharing_version! + 1 })
        answer = { agent: known }
      }
      return {
        status,
        headers: { 'Content-Type': 'application/json' },
        body: new TextEncoder().encode(JSON.stringify(answer)),
      }
    },
  })
  const data = createWorkspaceCache({ api, organizationId: 'org_1' })
  await data.hydrate()
  await data.agents.preload()
  return { service, api, data }
}
