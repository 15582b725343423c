import { canCreateAgents } from '#ui/agent/creation/can-create.ts'
import type { WorkspaceSnapshot } from '#ui/state/controller/types.ts'

export type CentreView = 'mission-control' | 'apps' | 'store' | 'creation' | 'local-agent' | 'conversation'

/** What fills the centre of the window. Several screens may be marked open; the first of this order shows. */
export function centreViewOf(snapshot: WorkspaceSnapshot): CentreView {
  const { data, organizationId } = snapshot
  const isReady = data !== null && organizationId !== null
  if (snapshot.missionControlOpen && isReady) return 'mission-control'
  if (snapshot.appsOpen && data !== null) return 'apps'
  if (snapshot.storeOpen && isReady) return 'store'
  if (snapshot.creating && isReady) return 'creation'
  if (snapshot.localAgentsEnabled && snapshot.localAgentId !== null) return 'local-agent'
  return 'conversation'
}

export type ConversationContent =
  /** The agent's computer starts for the first time. */
  | 'starting'
  | 'conversation'
  /** The agent is known, its messages are on their way. */
  | 'opening'
  | 'first-agent'
  | 'loading'
  | 'choose'

/** What stands below the header of the conversation. */
export function conversationContentOf(snapshot: WorkspaceSnapshot): ConversationContent {
  const { data, page, pending, error } = snapshot
  if (snapshot.starting && data !== null) return 'starting'
  if (snapshot.conversation !== null) return 'conversation'
  if (page?.selected_agent && error === null) return 'opening'
  if (pending || (data === null && error === null)) return 'loading'
  return page?.agents.length === 0 && canCreateAgents(snapshot) ? 'first-agent' : 'choose'
}

/** What was written to the agent already shows, while its computer still starts for the first time. */
export const waitsForFirstStart = ({ starting, page, conversation }: WorkspaceSnapshot): boolean =>
  !starting &&
  page?.selected_agent?.provisioning?.status === 'provisioning' &&
  conversation?.connection === 'reconnecting' &&
  conversation.messages.length > 0 &&
  conversation.messages.every(({ delivery }) => delivery === 'waiting')
