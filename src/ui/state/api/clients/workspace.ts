import { filledText, listOf, orFalse, recordOf, text } from '#shared/readers.ts'
import { agentComputer, computerConnection } from '../agent-computer-records.ts'
import type { AgentCall, ApiRequest, ConversationCall, PageCall } from '../request.ts'
import { readConversation } from './inputs.ts'

export interface Subagent {
  readonly id: string
  readonly active: boolean
  readonly state?: string | null
  readonly title?: string | null
  readonly parent_id?: string | null
  readonly started_at?: string | null
  readonly updated_at?: string | null
}

export interface SubagentsPage {
  readonly subagents: readonly Subagent[]
  readonly judging: boolean
  readonly next_cursor?: string | null
}

const subagent = recordOf<Subagent>(
  { id: filledText, active: orFalse },
  { state: text, title: text, parent_id: text, started_at: text, updated_at: text },
)
const subagentsPage = recordOf<SubagentsPage>({ subagents: listOf(subagent), judging: orFalse }, { next_cursor: text })

/** An inspected conversation, and the agent's cloud computer. */
export function createWorkspaceApi(request: ApiRequest) {
  const base = '/agents/{agentId}/orlet'
  const connects = (path: 'computer/connect' | 'terminal/connect') => (call: AgentCall) =>
    request(`POST ${base}/${path}`, call, computerConnection, { body: {}, canEnd: true })

  return {
    transcript: ({ cursor, ...call }: ConversationCall & PageCall) => readConversation(request, call, { cursor }),

    subagents: ({ cursor, ...call }: ConversationCall & PageCall) =>
      request(`GET ${base}/subagents`, call, subagentsPage, {
        query: { conversation_id: call.conversationId, cursor },
      }),

    computer: (call: AgentCall) => request(`GET ${base}/computer`, call, agentComputer),
    start: (call: AgentCall) => request(`POST ${base}/computer/start`, call, agentComputer, { body: {} }),
    /** One still image of the screen. */
    frame: (call: AgentCall) => request.blob(`GET ${base}/computer/frame`, call),
    connect: connects('computer/connect'),
    terminal: connects('terminal/connect'),
  }
}

export type WorkspaceApi = ReturnType<typeof createWorkspaceApi>
