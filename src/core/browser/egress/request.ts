import type { EgressRouteRequest } from '#bridge/agent-browsers.ts'
import { isObject } from '#shared/checks.ts'
import { agentIdPattern } from '#shared/id-patterns.ts'

export type EgressIdentity = Pick<EgressRouteRequest, 'organizationId' | 'generation'>

/** Comes from the page as well, so nothing of it is taken for granted. */
export function checkedRequest(request: unknown, identity: EgressIdentity | null): EgressRouteRequest {
  const { organizationId, agentId, generation } = isObject(request) ? request : {}
  const isCurrent = identity && organizationId === identity.organizationId && generation === identity.generation
  if (!isCurrent || typeof agentId !== 'string' || !agentIdPattern.test(agentId)) {
    throw new Error('Reopen this agent after signing in')
  }
  return { ...identity, agentId }
}
