import { composeInput } from './send.ts'
import type { ControllerState, OpenConversation } from './state.ts'
import type { WorkspaceController } from './types.ts'

type AgentServices = Pick<WorkspaceController, 'commands' | 'transcriptionSession' | 'callSession' | 'callRequest'>

interface Reachable {
  readonly organizationId: string
  readonly conversationId: string
  readonly conversation: OpenConversation
}

/** What the composer and a voice call ask of the open agent. */
export function createAgentServices(state: ControllerState): AgentServices {
  const { conversations } = state.api

  function reach(agentId: string): Reachable {
    const { conversation } = state
    const { organizationId, conversationId } = state.getSnapshot()
    const isReachable = agentId === state.agentId && conversation?.client.getSnapshot().canSend
    if (!conversation || !isReachable || organizationId === null) {
      throw new Error('Messaging is unavailable for this agent.')
    }
    return { organizationId, conversationId, conversation }
  }

  return {
    async commands(agentId, signal, kind, query) {
      const { organizationId, conversationId } = reach(agentId)
      return conversations.composerSuggestions({
        organizationId,
        agentId,
        conversationId,
        kind,
        search: query,
        signal,
      })
    },
    transcriptionSession: async (agentId, signal) =>
      conversations.transcriptionSession({ organizationId: reach(agentId).organizationId, agentId, signal }),
    callSession: async (agentId, signal) =>
      conversations.callSession({ organizationId: reach(agentId).organizationId, agentId, signal }),
    async callRequest(agentId, text, signal, givenConversationId, browserContext) {
      const { organizationId, conversationId, conversation } = reach(agentId)
      if ((givenConversationId ?? conversationId) !== conversationId) {
        throw new Error('Messaging is unavailable for this agent.')
      }
      const { attachments: _, ...composed } = composeInput(state, conversation, agentId, organizationId, browserContext)
      const input = { ...composed, text, key: crypto.randomUUID() }
      const { runCallRequest } = await import('../conversation/call-request.ts')
      return runCallRequest(conversations, conversation.client, input, signal, state.deliveryClock)
    },
  }
}
