import type { WorkspaceSnapshot } from '#ui/state/controller/types.ts'

/** The part of the snapshot that says whose data is on the screen. */
export type ScopeSource = Pick<
  WorkspaceSnapshot,
  | 'session'
  | 'page'
  | 'conversationId'
  | 'localSurface'
  | 'localAgentId'
  | 'creating'
  | 'storeOpen'
  | 'appsOpen'
  | 'missionControlOpen'
  | 'hostedCodex'
>

const signedIn = ({ session }: ScopeSource) =>
  session.state === 'signed_in' && session.organizationId !== null
    ? { userId: session.userId, organizationId: session.organizationId }
    : null

/** The local agent in the centre of the window. */
export const shownLocalAgentId = ({ localSurface, creating, localAgentId }: ScopeSource): string | null =>
  localSurface && !creating ? localAgentId : null

const selectedAgentId = ({ page }: ScopeSource): string | null => page?.selected_agent?.id ?? null

/** Screens that hold data of one person in one organization carry this as their `key`. */
export function workspaceKey(source: ScopeSource): string | null {
  const owner = signedIn(source)
  return owner && `${owner.userId}:${owner.organizationId}`
}

/** Like `workspaceKey`, and another one after every sign-in. */
export function sessionKey(source: ScopeSource): string | null {
  const key = workspaceKey(source)
  return key && `${key}:${source.session.navigationGeneration}`
}

/** Under which the side panel of an agent is remembered: of the given one, else of the one that is shown. */
export function sidePanelKey(source: ScopeSource, agentId?: string): string | null {
  const key = workspaceKey(source)
  const localAgentId = agentId === undefined ? shownLocalAgentId(source) : null
  if (localAgentId !== null) return key && `${key}:local:${localAgentId}`
  const cloudAgentId = agentId ?? selectedAgentId(source)
  return key && cloudAgentId && `${key}:${cloudAgentId}`
}

export function conversationScopeKey(source: ScopeSource): string | null {
  const key = workspaceKey(source)
  const agentId = selectedAgentId(source)
  return key && agentId && `${key}:${agentId}:${source.conversationId}`
}

/** A browser beside the conversation belongs to that conversation, and to the sign-in that opened it. */
export function browserScopeKey(source: ScopeSource): string | null {
  const key = workspaceKey(source)
  const localAgentId = shownLocalAgentId(source)
  const agentPart = localAgentId === null ? selectedAgentId(source) : `local:${localAgentId}`
  return key && agentPart && `${key}:${agentPart}:${source.conversationId}:${source.session.navigationGeneration}`
}

/** Null while something other than an agent's conversation fills the centre: no document can be opened there. */
export function documentScopeKey(source: ScopeSource): string | null {
  const owner = signedIn(source)
  const agentId = selectedAgentId(source)
  const isCovered =
    source.localSurface ||
    source.creating ||
    source.storeOpen ||
    source.appsOpen ||
    source.missionControlOpen ||
    source.hostedCodex !== null
  if (!owner || agentId === null || isCovered) return null
  const { userId, organizationId } = owner
  return JSON.stringify([
    userId,
    organizationId,
    agentId,
    source.conversationId,
    source.session.navigationGeneration ?? null,
  ])
}
