import { conversationKey, mainConversation } from '#shared/keys.ts'
import { createSlots } from '#shared/slots.ts'
import type { AgentsPage } from '../api/records.ts'
import { cacheableConversation, carrySettledRun, newestForCache } from '../conversation/cached-record.ts'
import type { CacheContext } from './context.ts'
import { lastGoodAgent } from './known-agents.ts'
import type { LocalCollections } from './local-collections.ts'
import { readAgentPage } from './pages.ts'
import type { AgentRow } from './rows.ts'
import type { RowCollection, WorkspaceCache } from './types.ts'

interface Warm {
  readonly agentId: string
  readonly generation: number
  history: boolean
  isRunning: boolean
  readonly answer: Promise<boolean>
}

/** Refreshes the pages and the cached conversations of agents in the background, two agents at a time. */
export function createWarm(
  context: CacheContext,
  local: LocalCollections,
  agents: RowCollection<AgentRow>,
): WorkspaceCache['warm'] {
  const { api, organizationId, queryClient } = context
  const { pages, conversations, selections, drafts } = local
  const latest = new Map<string, Warm>()
  const withSlot = createSlots(2)

  async function warmConversation(agentId: string, conversationId: string, isCurrent: () => boolean): Promise<boolean> {
    const id = conversationKey(agentId, conversationId)
    const cached = conversations.collection.get(id)
    const run = cached?.value.run
    const settled = carrySettledRun(drafts.collection.get(id)?.receipt?.run_id ?? run?.run_id, run)
    const read = await api.conversations.read({ organizationId, agentId, conversationId, runId: settled.runId })
    // Somebody else has saved a newer record meanwhile.
    if (!isCurrent() || conversations.collection.get(id)?.value !== cached?.value) return false
    const value = cacheableConversation(newestForCache(settled.keep(read)))
    if (value) await conversations.save({ id, agentId, value, observedAt: Date.now() }, isCurrent)
    return true
  }

  async function warmAgent({ agentId, generation, history }: Warm): Promise<boolean> {
    const isCurrent = context.guard(agentId, generation)
    if (!isCurrent()) return false
    const before = pages.collection.get(agentId)?.value
    const page = await queryClient.fetchQuery<AgentsPage>({
      queryKey: ['page', organizationId, agentId],
      queryFn: () =>
        readAgentPage(api, organizationId, agentId, lastGoodAgent({ pages: pages.collection, agents }, agentId)),
      staleTime: 0,
    })
    if (pages.collection.get(agentId)?.value === before) await pages.save({ id: agentId, value: page }, isCurrent)
    if (!isCurrent()) return false
    if (!history) return true
    const selected = selections.collection.get(agentId)?.conversationId ?? mainConversation
    let isComplete = true
    for (const conversationId of new Set([mainConversation, selected])) {
      const isWarm = await warmConversation(agentId, conversationId, isCurrent)
      if (!isCurrent()) return false
      isComplete &&= isWarm
    }
    return isComplete
  }

  async function run(warm: Warm): Promise<boolean> {
    warm.isRunning = true
    // Whatever goes wrong, the agent is not warm, and the next round tries again.
    const isWarm = await warmAgent(warm).catch(() => false)
    if (latest.get(warm.agentId) === warm) latest.delete(warm.agentId)
    return isWarm
  }

  function request(agentId: string, history: boolean): Promise<boolean> {
    const generation = context.views.of(agentId)
    const known = latest.get(agentId)
    if (known?.generation === generation) {
      if (!known.isRunning) {
        known.history ||= history
        return known.answer
      }
      if (known.history || !history) return Promise.resolve(false)
    }
    const warm: Warm = { agentId, generation, history, isRunning: false, answer: withSlot(() => run(warm)) }
    latest.set(agentId, warm)
    return warm.answer
  }

  return async (agentIds, { history = true } = {}) => {
    const answers = await Promise.all(agentIds.map((agentId) => request(agentId, history)))
    return agentIds.filter((_, index) => answers[index])
  }
}
