import { listOf, filledText, object, recordOf, text } from '#shared/readers.ts'
import type { ApiClient } from '#ui/state/api/api-client.ts'
import { loadAppConnections } from '#ui/state/api/clients/integrations.ts'
import type { AgentCall } from '#ui/state/api/request.ts'
import { type ActivitySnapshot, automationRuns } from './activity-records.ts'

const runTotals = recordOf<{
  readonly workflows: readonly { readonly workflow_path: string; readonly last_run_at?: string }[]
}>({ workflows: listOf(recordOf({ workflow_path: filledText }, { last_run_at: text })) }, {})

const orNothing = <T>(answer: Promise<T>): Promise<T | null> => answer.catch(() => null)

/** Each part may fail by itself. */
export async function loadAutomationActivity(
  { conversations }: Pick<ApiClient, 'conversations'>,
  call: AgentCall,
): Promise<Pick<ActivitySnapshot, 'workflows' | 'automations'>> {
  const [summaries, runs, totals] = await Promise.all([
    orNothing(conversations.workflowSummaries(call)),
    orNothing(conversations.workflowRuns(call)),
    orNothing(conversations.workflowRunTotals(call)),
  ])
  const lastRuns = new Map(
    runTotals(totals)?.workflows.map(({ workflow_path, last_run_at }) => [workflow_path, last_run_at ?? null]),
  )
  return {
    workflows:
      summaries?.workflows.map(({ path, name }) => ({ path, name, lastRunAt: lastRuns.get(path) ?? null })) ?? null,
    automations: runs && (automationRuns(runs.items) ?? []),
  }
}

/** The apps that the agent may use. */
export async function loadAgentIntegrations(
  { integrations }: Pick<ApiClient, 'integrations'>,
  call: AgentCall,
): Promise<Pick<ActivitySnapshot, 'integrations'>> {
  const page = await orNothing(loadAppConnections(integrations, call))
  if (!page) return { integrations: null }
  const names = new Map([...page.catalog, ...page.connections].map(({ toolkit, name }) => [toolkit, name]))
  const connected = Object.entries(object(page.connected_counts) ?? {}).flatMap(([toolkit, count]) =>
    typeof count === 'number' && count > 0 ? [toolkit] : [],
  )
  const toolkits = page.enabled_toolkits ?? connected
  return { integrations: toolkits.map((toolkit) => ({ toolkit, name: names.get(toolkit) || toolkit })) }
}
