import type { Agent } from './workspace.ts'

export interface Sharing {
  teamRole: 'collaborator' | 'manager'
  managers: readonly { readonly id: string; readonly name: string }[]
}

const sharings = new WeakMap<Agent, Sharing>()

/** What the team may do with the agent, and who else manages it. */
export function sharingOf(agent: Agent): Sharing {
  const known: Sharing = sharings.get(agent) ?? { teamRole: 'collaborator', managers: [] }
  sharings.set(agent, known)
  return known
}

const provisioningStatus = { ready: 'ready', draining: 'ready', starting: 'provisioning', failed: 'failed' } as const

/** An agent as the roster lists it. */
export function agentSummary(agent: Agent): object {
  return {
    id: agent.id,
    name: agent.name,
    slug: agent.slug,
    status: agent.status,
    runtime_version: 'v2',
    provisioning: { status: provisioningStatus[agent.gateway], error: agent.setupError },
    preview: { text: agent.preview },
    preview_received_at: agent.lastReplyAt,
    visibility: agent.visibility,
    has_unread_updates: agent.unread,
    attention: agent.attention,
    last_reply_at: agent.lastReplyAt,
    updated_at: agent.updatedAt,
    persona: agent.persona,
    avatar: agent.avatar,
    can_manage: agent.canManage,
    can_delete: agent.canManage,
    sharing_version: agent.sharingVersion,
  }
}

/** An agent as its own page shows it. */
export function agentDetail(agent: Agent): object {
  return {
    ...agentSummary(agent),
    description: agent.role,
    can_send: agent.status === 'active',
    can_queue_input: agent.status === 'active' && agent.gateway !== 'failed',
    default_model: agent.model,
    can_manage_sharing: agent.canManage,
    can_name_managers: agent.canManage && agent.visibility === 'organization',
    sharing_fixed: false,
    team_role: sharingOf(agent).teamRole,
    managers: sharingOf(agent).managers,
    local_agent_control_available: true,
  }
}
