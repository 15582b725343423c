import { isApiStatus } from '#shared/api-error.ts'
import type { AgentsPage } from '../api/records.ts'
import type { WorkspaceCache } from '../cache/types.ts'
import { closeConversation } from './close-conversation.ts'
import { mergeIntoComposer } from './composer.ts'
import { accessLost } from './refresh-rules.ts'
import type { ControllerState } from './state.ts'

async function forget(cache: WorkspaceCache, agentId: string, wasSelected: boolean): Promise<void> {
  try {
    if (wasSelected) await cache.saveSelection(null)
    if (cache.agents.has(agentId)) await cache.agents.utils.writeDelete(agentId)
    await cache.forgetAgent(agentId)
  } catch (error) {
    // The service refuses the agent again wherever it is opened.
    console.warn('An agent could not be forgotten', error)
  }
}

/** What the page says of the whole workspace still holds, such as that new agents may be created. */
function pageWithout(agentId: string, { cache, getSnapshot }: ControllerState): AgentsPage | null {
  const { page } = getSnapshot()
  const other = cache?.agents.toArray.find(({ id }) => id !== agentId)
  return page && { ...page, selected_agent: null, agents: other ? [other.value] : [] }
}

/** Takes in that the open conversation of the selected agent was refused. */
export type RefuseAgent = (agentId: string, refusal: unknown) => Promise<void> | void

/** The person may no longer see the agent: it leaves the screen, the history of visits and the cache. */
export function loseAgent(state: ControllerState, agentId: string, refusal?: unknown): void {
  const wasSelected = state.agentId === agentId
  state.history.forget(agentId)
  if (wasSelected) {
    // Whatever has not surely arrived is still the person's to read. Its draft keeps it apart from what came later.
    const written = state.held && mergeIntoComposer(state.held, state.getSnapshot())
    state.selection++
    state.agentId = null
    state.publish({ ...closeConversation(state), ...written, page: pageWithout(agentId, state), error: accessLost })
  } else state.publish()
  // A 401 ends the sign-in and not the access, so the next sign-in must find the cache whole.
  if (state.cache && !isApiStatus(refusal, 401)) void forget(state.cache, agentId, wasSelected)
}
