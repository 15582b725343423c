import { z } from 'zod'
import { type Api, json, optionalText, orletPath, pageOf, readQuery } from './http.ts'
import { agentOf, organizationOf, type Service } from './service.ts'
import type { Agent } from './workspace.ts'

const dateOf = (daysAgo: number) => new Date(Date.now() - daysAgo * 86_400_000).toISOString().slice(0, 10)

/** The same made-up numbers for an agent on every read. */
function runsOn(agent: Agent, day: number): { runs: number; failed: number } {
  const seed = (agent.id.length * 7 + day * 13) % 11
  return { runs: seed === 0 ? 0 : seed * 2, failed: seed === 7 ? 3 : 0 }
}

const total = (numbers: readonly number[]) => numbers.reduce((sum, number) => sum + number, 0)

export function addUsageRoutes(api: Api, service: Service): void {
  api.get(`${orletPath}/run_usage`, (c) => {
    const { window } = readQuery(c, { window: z.enum(['7d', '30d']) })
    const agent = agentOf(service, c)
    const isUnused = agent.conversations.size === 0
    const days = window === '7d' ? 7 : 30
    const daily = Array.from({ length: days }, (_, index) => {
      const { runs, failed } = isUnused ? { runs: 0, failed: 0 } : runsOn(agent, index)
      return { date: dateOf(days - 1 - index), runs, failed_runs: failed, estimated_cost_usd: runs * 0.11 }
    })
    const runs = total(daily.map((day) => day.runs))
    const failed = total(daily.map((day) => day.failed_runs))
    const share = (part: number) => ({
      runs: Math.round(runs * part),
      failed_runs: Math.round(failed * part),
      estimated_cost_usd: runs * part * 0.11,
      cost_complete: part !== 0.1,
    })
    return json({
      window,
      totals: {
        runs,
        failed_runs: failed,
        tool_calls: runs * 14,
        estimated_cost_usd: runs * 0.11,
        cost_complete: false,
        input_tokens: runs * 2100,
        cache_read_input_tokens: runs * 18_000,
        cache_creation_input_tokens: runs * 900,
        output_tokens: runs * 740,
      },
      daily,
      by_scope: isUnused
        ? []
        : [
            { scope: 'main', ...share(0.6) },
            { scope: 'thread', ...share(0.3) },
            { scope: 'subagent', ...share(0.1) },
          ],
      models: isUnused
        ? []
        : [
            {
              model: 'sonnet-4.5',
              provider: 'anthropic',
              model_calls: runs * 9,
              estimated_cost_usd: runs * 0.1,
              cost_complete: true,
            },
            {
              model: null,
              provider: 'openai',
              model_calls: runs,
              estimated_cost_usd: runs * 0.01,
              cost_complete: false,
            },
          ],
    })
  })

  /** The pages that the agent has published. */
  api.get(`${orletPath}/sites`, (c) => {
    const { cursor } = readQuery(c, { cursor: optionalText })
    const agent = agentOf(service, c)
    const own = organizationOf(service, c).teamApps.filter(({ author }) => author.id === agent.id)
    const { items, next } = pageOf(own, cursor, 20)
    return json({
      items: items.map(({ id, title, url, deployments_count }) => ({
        id,
        name: title,
        url,
        visibility: 'org',
        https: 'ready',
        deployments_count,
        deployed_at: new Date(Date.now() - 3 * 86_400_000).toISOString(),
      })),
      pagination: { next },
    })
  })
}
