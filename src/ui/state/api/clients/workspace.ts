import type { JsonObject } from '#shared/checks.ts'
import { type ApiRequest, ofAgent } from '../request.ts'
import { readConversation } from './inputs.ts'

export interface Subagent {
  readonly id: string
  readonly active: boolean
  readonly [member: string]: unknown
}

export interface SubagentsPage {
  readonly subagents: readonly Subagent[]
  readonly judging: boolean
  readonly next_cursor?: string | null
}

/** An inspected conversation, and the agent's cloud computer. */
export function createWorkspaceApi(request: ApiRequest) {
  const start = (path: 'computer/start' | 'computer/connect' | 'terminal/connect') => {
    return (organizationId: string, agentId: string, signal?: AbortSignal) =>
      request<JsonObject>(`POST /agents/{id}/orlet/${path}`, ofAgent(organizationId, agentId), { body: {}, signal })
  }
  return {
    transcript: (
      organizationId: string,
      agentId: string,
      conversationId: string,
      cursor?: string | null,
      signal?: AbortSignal,
    ) => readConversation(request, organizationId, agentId, { conversation_id: conversationId, cursor }, { signal }),

    subagents: (
      organizationId: string,
      agentId: string,
      conversationId: string,
      cursor?: string | null,
      signal?: AbortSignal,
    ) =>
      request<SubagentsPage>('GET /agents/{id}/orlet/subagents', ofAgent(organizationId, agentId), {
        query: { conversation_id: conversationId, cursor },
        signal,
      }),

    computer: (organizationId: string, agentId: string, signal?: AbortSignal) =>
      request<JsonObject>('GET /agents/{id}/orlet/computer', ofAgent(organizationId, agentId), { signal }),

    start: start('computer/start'),

    /** One still image of the screen. */
    frame: (organizationId: string, agentId: string, signal?: AbortSignal) =>
      request<Blob>('GET /agents/{id}/orlet/computer/frame', ofAgent(organizationId, agentId), {
        answer: 'blob',
        signal,
      }),

    connect: start('computer/connect'),
    terminal: start('terminal/connect'),
  }
}
