import type { AgentDetail, AgentSettings } from '../api/records.ts'
import type { CacheContext } from './context.ts'
import type { LocalRows } from './local-collections.ts'
import { readAgentPage } from './pages.ts'
import { createServerRows, type ServerRows, withRow } from './server-collection.ts'
import type { PageRow, ValueRow } from './rows.ts'

export function createAgentDetail(
  context: CacheContext,
  agentId: string,
  pages: LocalRows<PageRow>,
): ServerRows<AgentDetail> {
  const { api, organizationId } = context
  return createServerRows<AgentDetail>(context, {
    id: `detail:${agentId}`,
    queryKey: ['agent', organizationId, agentId],
    version: 1,
    staleTime: 30_000,
    async load() {
      const isCurrent = context.guard(agentId)
      const page = await readAgentPage(api, organizationId, agentId)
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
    version: 1,
    refetchInterval: 30_000,
    async load() {
      const isCurrent = context.guard(agentId)
      const value = await api.settings(organizationId, agentId)
      return isCurrent() ? [{ id: agentId, value }] : []
    },
    async onUpdate({ transaction }) {
      for (const { original, modified, metadata } of transaction.mutations) {
        const before = (original as SettingsRow).value
        if (!before.can_manage) throw new Error('Agent settings are read-only')
        const { expectedVersion = before.version } = (metadata ?? {}) as { expectedVersion?: unknown }
        if (typeof expectedVersion !== 'string') throw new Error('Invalid settings mutation version')
        const isCurrent = context.guard(agentId)
        const value = await api.saveSettings(organizationId, agentId, expectedVersion, modified.value.instructions)
        if (!isCurrent()) throw new Error('Agent access changed')
        settings.write(withRow({ id: agentId, value }))
      }
    },
  })
  return settings
}
