import { agentDetail, agentSettings } from '../api/record-readers.ts'
import type { AgentDetail, AgentSettings } from '../api/records.ts'
import type { CacheContext } from './context.ts'
import { lastGoodAgent } from './known-agents.ts'
import type { LocalRows } from './local-collections.ts'
import { readAgentPage } from './pages.ts'
import { valueRow } from './row-readers.ts'
import { createServerRows, type ServerRows, withRow } from './server-collection.ts'
import type { AgentRow, PageRow, ValueRow } from './rows.ts'
import type { RowCollection } from './types.ts'

export function createAgentDetail(
  context: CacheContext,
  agentId: string,
  pages: LocalRows<PageRow>,
  agents: RowCollection<AgentRow>,
): ServerRows<AgentDetail> {
  const { api, organizationId } = context
  return createServerRows<AgentDetail>(context, {
    id: `detail:${agentId}`,
    queryKey: ['agent', organizationId, agentId],
    stored: { version: 1, read: agentDetail },
    staleTime: 30_000,
    async load() {
      const isCurrent = context.guard(agentId)
      const page = await readAgentPage(
        api,
        organizationId,
        agentId,
        lastGoodAgent({ pages: pages.collection, agents }, agentId),
      )
      await pages.save({ id: agentId, value: page }, isCurrent)
      return isCurrent() && page.selected_agent ? [page.selected_agent] : []
    },
  })
}

type SettingsRow = ValueRow<AgentSettings>

/** Changed instructions of the row are saved at the service, provided that nobody else changed them meanwhile. */
export function createAgentSettings(context: CacheContext, agentId: string): ServerRows<SettingsRow> {
  const { api, organizationId } = context
  const settings = createServerRows<SettingsRow>(context, {
    id: `settings:${agentId}`,
    queryKey: ['agent-settings', organizationId, agentId],
    stored: { version: 1, read: valueRow(agentSettings) },
    refetchInterval: 30_000,
    async load() {
      const isCurrent = context.guard(agentId)
      const value = await api.settings({ organizationId, agentId })
      return isCurrent() ? [{ id: agentId, value }] : []
    },
    async onUpdate({ transaction }) {
      for (const { original, modified, metadata } of transaction.mutations) {
        const before = (original as SettingsRow).value
        if (!before.can_manage) throw new Error('Agent settings are read-only')
        const { expectedVersion = before.version } = (metadata ?? {}) as { expectedVersion?: unknown }
        if (typeof expectedVersion !== 'string') throw new Error('Invalid settings mutation version')
        const isCurrent = context.guard(agentId)
        const { instructions } = modified.value
        const value = await api.saveSettings({ organizationId, agentId, expectedVersion, instructions })
        if (!isCurrent()) throw new Error('Agent access changed')
        settings.write(withRow({ id: agentId, value }))
      }
    },
  })
  return settings
}
