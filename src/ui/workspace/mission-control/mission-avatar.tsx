import { AgentAvatar } from '#ui/base/avatars/agent-avatar.tsx'
import { useMission } from './mission-context.ts'
import { useAttention } from './use-attention.ts'

/** Empty for an agent that is not there any more. */
export function MissionAvatar({ agentId, className }: { agentId: string; className: string }) {
  const { triage } = useMission()
  const agent = useAttention(triage, (snapshot) => snapshot?.agents.get(agentId) ?? null)
  return <AgentAvatar agent={agent} className={className} />
}
