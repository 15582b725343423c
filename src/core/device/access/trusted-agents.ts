import type { TrustedAgentChoice as TrustedAgent } from '#machine/device/control-protocol.ts'
import { checkTrustedAgents, mostRules } from '#machine/device/local-permissions.ts'
import { hasAtMostBytes, isBlank, isObject, type JsonObject } from '#shared/checks.ts'
import type { DeviceApi } from '../registry/device-api.ts'

/** An agent whose commands the person may let run without a question, and on whose behalf it works. */
export interface TrustedAgentChoice extends TrustedAgent {
  readonly agentName: string
  readonly principalName: string
}

const pageLimitMs = 5_000
const mostPages = 10

const changedText = 'Agent permissions changed. Refresh Devices and try again.'

const isName = (value: unknown): value is string =>
  typeof value === 'string' && !isBlank(value) && hasAtMostBytes(value, 2048)

/** Null for a grant that cannot be trusted with commands. */
function choiceOf(grant: JsonObject): TrustedAgentChoice | null {
  const {
    id,
    agent_id,
    principal_id,
    revision,
    capabilities,
    agent_name: agentName,
    principal_name: principalName,
  } = grant
  const canRunCommands = Array.isArray(capabilities) && capabilities.includes('processes')
  if (grant.revoked_at !== null || grant.can_edit !== true || !canRunCommands) return null
  const agents: unknown = [{ principalId: principal_id, agentId: agent_id, grantId: id, revision }]
  checkTrustedAgents(agents)
  return isName(agentName) && isName(principalName) ? { ...agents[0]!, agentName, principalName } : null
}

const isGrantId = (id: unknown) => typeof id === 'string' && /^device_grant_[\w-]{1,160}$/.test(id)

/** Those that may be trusted on a computer, or only the named ones. */
export async function loadTrustedAgentChoices(
  api: DeviceApi,
  deviceId: string,
  signal: AbortSignal,
  grantIds?: readonly string[],
): Promise<readonly TrustedAgentChoice[]> {
  if (grantIds && (grantIds.length > mostRules || !grantIds.every(isGrantId))) {
    throw new Error('Invalid selected agent permissions')
  }
  if (grantIds?.length === 0) return []
  const choices = new Map<string, TrustedAgentChoice>()
  const isEnough = () => (grantIds ? grantIds.every((id) => choices.has(id)) : choices.size >= mostRules)
  const seen = new Set<string>()
  let cursor: string | undefined
  for (let page = 0; page < mostPages; page++) {
    const { data } = await api.request({
      method: 'GET',
      path: '/{id}/grants',
      params: { id: deviceId },
      query: { cursor },
      signal: AbortSignal.any([signal, AbortSignal.timeout(pageLimitMs)]),
    })
    signal.throwIfAborted()
    if (!Array.isArray(data?.active_grants)) {
      throw new Error('Could not load agent permissions. Refresh Devices and try again.')
    }
    for (const grant of data.active_grants.filter(isObject)) {
      if (grantIds && !grantIds.includes(grant.id as string)) continue
      const choice = choiceOf(grant)
      if (!choice) continue
      const known = choices.get(choice.grantId)
      if (known && JSON.stringify(known) !== JSON.stringify(choice)) throw new Error(changedText)
      if (!known && (grantIds || choices.size < mostRules)) choices.set(choice.grantId, choice)
    }
    const { next_cursor: next } = data
    if (next === null || isEnough()) break
    if (typeof next !== 'string' || next === '' || next.length > 200 || seen.has(next)) throw new Error(changedText)
    seen.add(next)
    cursor = next
  }
  return [...choices.values()]
}
