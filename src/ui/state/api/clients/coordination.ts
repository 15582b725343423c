import type { ItemsPage, ListedRecord } from '../records.ts'
import { type ApiRequest, ofAgent } from '../request.ts'

/** Work that agents hand to each other, and the workspaces they do it in. */
export function createCoordinationApi(request: ApiRequest) {
  return {
    coordination: (organizationId: string, agentId: string, conversationId: string, cursor?: string | null) =>
      request<unknown>('GET /agents/{id}/orlet/coordination', ofAgent(organizationId, agentId), {
        query: { conversation_id: conversationId, cursor },
      }),

    taskWaits: (organizationId: string, agentId: string, taskId: string, cursor?: string | null) =>
      request<unknown>(
        'GET /agents/{id}/orlet/coordination/{task_id}/waits',
        { ...ofAgent(organizationId, agentId), task_id: taskId },
        { query: { cursor } },
      ),

    stopTask: (organizationId: string, agentId: string, taskId: string, includeSource: boolean) =>
      request.done(
        'POST /agents/{id}/orlet/coordination/{task_id}/stop',
        { ...ofAgent(organizationId, agentId), task_id: taskId },
        { body: { include_source: includeSource } },
      ),

    stopWait: (organizationId: string, agentId: string, waitId: string) =>
      request.done('POST /agents/{id}/orlet/waits/{wait_id}/stop', {
        ...ofAgent(organizationId, agentId),
        wait_id: waitId,
      }),

    workspaces: (organizationId: string, agentId: string, cursor?: string | null) =>
      request<ItemsPage>('GET /agents/{id}/orlet/workspaces', ofAgent(organizationId, agentId), { query: { cursor } }),

    updateWorkspace: (organizationId: string, agentId: string, workspaceId: string, action: string) =>
      request<ListedRecord>(
        'POST /agents/{id}/orlet/workspaces/{workspace_id}',
        { ...ofAgent(organizationId, agentId), workspace_id: workspaceId },
        { body: { action } },
      ),
  }
}
