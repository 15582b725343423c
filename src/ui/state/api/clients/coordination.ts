import { anything } from '#shared/readers.ts'
import { threadWorkspace, threadWorkspacesPage } from '../agent-computer-records.ts'
import type { AgentCall, ApiRequest, ConversationCall, PageCall } from '../request.ts'

type TaskCall = AgentCall & { readonly taskId: string }

/** Work that agents hand to each other, and the workspaces they do it in. */
export function createCoordinationApi(request: ApiRequest) {
  const base = '/agents/{agentId}/orlet'
  return {
    coordination: ({ cursor, ...call }: ConversationCall & PageCall) =>
      request(`GET ${base}/coordination`, call, anything, { query: { conversation_id: call.conversationId, cursor } }),

    taskWaits: ({ cursor, ...call }: TaskCall & PageCall) =>
      request(`GET ${base}/coordination/{taskId}/waits`, call, anything, { query: { cursor } }),

    stopTask: ({ includeSource, ...call }: TaskCall & { readonly includeSource: boolean }) =>
      request.done(`POST ${base}/coordination/{taskId}/stop`, call, { body: { include_source: includeSource } }),

    stopWait: (call: AgentCall & { readonly waitId: string }) => request.done(`POST ${base}/waits/{waitId}/stop`, call),

    workspaces: ({ cursor, ...call }: AgentCall & PageCall) =>
      request(`GET ${base}/workspaces`, call, threadWorkspacesPage, { query: { cursor } }),

    updateWorkspace: ({
      action,
      ...call
    }: AgentCall & { readonly workspaceId: string; readonly action: 'keep' | 'delete' }) =>
      request(`POST ${base}/workspaces/{workspaceId}`, call, threadWorkspace, { body: { action } }),
  }
}
