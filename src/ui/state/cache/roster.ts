import { createTransaction, type Transaction } from '@tanstack/db'
import { isRefusal } from '#shared/api-error.ts'
import { conversationKey } from '#shared/keys.ts'
import { readAllPages } from '#shared/read-all-pages.ts'
import { createSerialQueue } from '#shared/serial-queue.ts'
import type { RosterPlacement } from '../api/api-client.ts'
import type { CacheContext } from './context.ts'
import { followRows } from './follow-rows.ts'
import type { LocalRows } from './local-collections.ts'
import { keepKnownAgents } from './known-agents.ts'
import { reorderRoster } from './roster-moves.ts'
import { createRosterRows } from './roster-rows.ts'
import { agentRow } from './row-readers.ts'
import { createServerRows, type ServerRows } from './server-collection.ts'
import type { ActivityRow, AgentRow, RosterRow } from './rows.ts'
import type { RowCollection } from './types.ts'

export interface Roster {
  readonly agents: ServerRows<AgentRow>
  readonly roster: RowCollection<RosterRow>
  /** Reads the agents from now on, also while no screen shows them. */
  start(): void
  moveAgent(agentId: string, placement: RosterPlacement): Promise<void>
}

export function createRoster(context: CacheContext, activity: LocalRows<ActivityRow>): Roster {
  const { api, organizationId } = context

  const agents: ServerRows<AgentRow> = createServerRows<AgentRow>(context, {
    id: 'agents',
    queryKey: ['agents', organizationId],
    stored: { version: 1, read: agentRow },
    refetchInterval: 30_000,
    staleTime: 30_000,
    async load() {
      const listed = await readAllPages('Agent', async (cursor) => {
        const page = await api.roster({ organizationId, cursor })
        const pinned = cursor === undefined && page.pinned_agent ? [page.pinned_agent] : []
        return { items: [...pinned, ...page.agents], next: page.pagination?.next }
      })
      return keepKnownAgents(listed, agents.rows()).map((value, position) => ({
        id: value.id,
        value,
        position,
        mainDraftId: conversationKey(value.id),
      }))
    },
  })

  const roster = createRosterRows(context, agents.collection, activity.collection)

  const calls = createSerialQueue()
  // Holds the order that the person made until the service has it. It is never committed, only dropped.
  let shownOrder: Transaction | undefined
  let pending = 0

  function showMove(agentId: string, placement: RosterPlacement): void {
    const rows = agents.collection.toArray.toSorted((a, b) => a.position - b.position)
    const order = reorderRoster(
      rows.map((row) => row.id),
      agentId,
      placement,
    )
    const positions = new Map(order.map((id, position) => [id, position]))
    const moved = rows.filter((row) => positions.get(row.id) !== row.position).map((row) => row.id)
    if (moved.length === 0) return
    shownOrder ??= createTransaction({ autoCommit: false, mutationFn: async () => undefined })
    shownOrder.mutate(() => {
      agents.collection.update(moved, (drafts) => {
        for (const draft of drafts) draft.position = positions.get(draft.id)!
      })
    })
  }

  /** Whether the agent stands with the service where the person has moved it. */
  function isMoved(agentId: string, placement: RosterPlacement): boolean {
    const order = agents.rows().map(({ id }) => id)
    return order.includes(agentId) && reorderRoster(order, agentId, placement).join() === order.join()
  }

  async function settleOrder(): Promise<void> {
    try {
      await agents.refetch()
    } finally {
      if (pending === 0) {
        shownOrder?.rollback()
        shownOrder = undefined
      }
    }
  }

  return {
    agents,
    roster,

    start() {
      // Without an end: the cleanup of the collections takes it away.
      followRows(roster, () => undefined)
    },

    async moveAgent(agentId, placement) {
      showMove(agentId, placement)
      pending++
      const [call] = await Promise.allSettled([
        calls.run(() => api.moveInRoster({ organizationId, agentId, placement })),
      ])
      pending--
      const mayBeMoved = call.status === 'rejected' && !isRefusal(call.reason)
      const [reload] = await Promise.allSettled([mayBeMoved || pending === 0 ? settleOrder() : undefined])
      // Only the answer may have been lost.
      const isMissing = !mayBeMoved || reload.status === 'rejected' || !isMoved(agentId, placement)
      if (call.status === 'rejected' && isMissing) throw call.reason
      if (reload.status === 'rejected') throw reload.reason
    },
  }
}
