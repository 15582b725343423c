import type { AgentSummary } from '#ui/state/api/records.ts'
import type { RosterRow } from '#ui/state/cache/rows.ts'

/** One word on the state of an agent; null while all is well. */
export function agentStatusWord({ status, runtime_version, provisioning }: AgentSummary): string | null {
  if (runtime_version === 'v2' && provisioning?.status === 'failed') return 'Setup failed'
  if (runtime_version === 'v2' && provisioning?.status === 'provisioning') return 'Provisioning'
  return status === 'active' ? null : status.charAt(0).toUpperCase() + status.slice(1)
}

export const runningThreadsText = (count: number): string =>
  count === 1 ? '1 thread running' : `${count} threads running`

export function isUnread({ agent, activity }: RosterRow): boolean {
  const latest = activity?.latestMessageId
  return agent.has_unread_updates === true || (Boolean(latest) && latest !== activity?.readMessageId)
}
