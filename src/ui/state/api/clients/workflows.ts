import { isObject, type JsonObject } from '#shared/checks.ts'
import type { WorkflowProposal } from '../../conversation/proposal-store.ts'
import type { CursorPage, ListedRecord } from '../records.ts'
import { type ApiRequest, ofAgent } from '../request.ts'

interface ItemsAnswer extends CursorPage {
  readonly items: readonly ListedRecord[]
}

export interface WorkflowSummaries {
  readonly truncated: boolean
  readonly workflows: readonly { readonly path: string; readonly name: string; readonly description: string | null }[]
}

export interface WorkflowCatalog {
  readonly templates: readonly JsonObject[]
  readonly workflows: readonly { readonly path: string; readonly name: string; readonly definition: JsonObject }[]
  readonly truncated: boolean
}

function hasWorkflowTemplates(answer: unknown): answer is WorkflowCatalog {
  return isObject(answer) && Array.isArray(answer.templates)
}

function summaryOf({ truncated, workflows }: WorkflowCatalog): WorkflowSummaries {
  return {
    truncated,
    workflows: workflows.map(({ path, name, definition }) => {
      const description = isObject(definition) ? definition.description : null
      return { path, name, description: typeof description === 'string' ? description : null }
    }),
  }
}

export function createWorkflowsApi(request: ApiRequest) {
  const on = (organizationId: string, agentId: string, more: Readonly<Record<string, string>>) => ({
    ...ofAgent(organizationId, agentId),
    ...more,
  })
  const automationPath = '/agents/{id}/orlet/automations/{automation_key}' as const
  const runPath = '/agents/{id}/orlet/workflow_runs/{run_id}' as const
  const proposalPath = '/agents/{id}/orlet/workflow_proposals/{proposal}' as const
  const triggerPath = '/agents/{id}/orlet/workflow_triggers/{trigger_id}' as const

  return {
    automations: (organizationId: string, agentId: string, cursor?: string | null, signal?: AbortSignal) =>
      request<ItemsAnswer>('GET /agents/{id}/orlet/automations', ofAgent(organizationId, agentId), {
        query: { cursor },
        signal,
      }),

    automation: (organizationId: string, agentId: string, key: string, signal?: AbortSignal) =>
      request<JsonObject>(`GET ${automationPath}`, on(organizationId, agentId, { automation_key: key }), { signal }),

    saveAutomation: (
      organizationId: string,
      agentId: string,
      key: string,
      definition: JsonObject,
      expectedRevision: unknown,
    ) =>
      request<JsonObject>(`PUT ${automationPath}`, on(organizationId, agentId, { automation_key: key }), {
        body: { definition, expected_revision: expectedRevision },
      }),

    runAutomation: (organizationId: string, agentId: string, key: string, body: JsonObject) =>
      request<JsonObject>(`POST ${automationPath}/runs`, on(organizationId, agentId, { automation_key: key }), {
        body,
      }),

    changeAutomationSchedule: (organizationId: string, agentId: string, key: string, body: JsonObject) =>
      request<JsonObject>(`PUT ${automationPath}/schedule`, on(organizationId, agentId, { automation_key: key }), {
        body,
      }),

    changeAutomationEvent: (organizationId: string, agentId: string, key: string, body: JsonObject) =>
      request<JsonObject>(`PUT ${automationPath}/events`, on(organizationId, agentId, { automation_key: key }), {
        body,
      }),

    async workflows(
      organizationId: string,
      agentId: string,
      { workflowPath, signal }: { workflowPath?: string; signal?: AbortSignal } = {},
    ): Promise<WorkflowCatalog> {
      const answer = await request<unknown>('GET /agents/{id}/orlet/workflows', ofAgent(organizationId, agentId), {
        query: { workflow_path: workflowPath },
        signal,
      })
      if (!hasWorkflowTemplates(answer)) throw new Error('Workflow details could not be loaded.')
      return answer
    },

    async workflowSummaries(organizationId: string, agentId: string, signal?: AbortSignal): Promise<WorkflowSummaries> {
      const answer = await request<WorkflowSummaries | WorkflowCatalog>(
        'GET /agents/{id}/orlet/workflows',
        ofAgent(organizationId, agentId),
        { query: { view: 'summary' }, signal },
      )
      return hasWorkflowTemplates(answer) ? summaryOf(answer) : answer
    },

    workflowRuns: (
      organizationId: string,
      agentId: string,
      cursor?: string | null,
      signal?: AbortSignal,
      workflowPath?: string,
      automationKey?: string,
      view?: string,
    ) =>
      request<ItemsAnswer>('GET /agents/{id}/orlet/workflow_runs', ofAgent(organizationId, agentId), {
        query: { cursor, workflow_path: workflowPath, automation_key: automationKey, view },
        signal,
      }),

    workflowRunTotals: (organizationId: string, agentId: string, signal?: AbortSignal) =>
      request<JsonObject>('GET /agents/{id}/orlet/workflow_runs/summary', ofAgent(organizationId, agentId), { signal }),

    workflowRun: (
      organizationId: string,
      agentId: string,
      runId: string,
      signal?: AbortSignal,
      decisionCursor?: string | null,
    ) =>
      request<JsonObject>(`GET ${runPath}`, on(organizationId, agentId, { run_id: runId }), {
        query: { decision_cursor: decisionCursor },
        signal,
      }),

    workflowStepOutput: (
      organizationId: string,
      agentId: string,
      runId: string,
      stepId: string,
      signal?: AbortSignal,
    ) =>
      request<string>(
        `GET ${runPath}/steps/{step_id}/output`,
        on(organizationId, agentId, { run_id: runId, step_id: stepId }),
        { answer: 'text', signal },
      ),

    answerWorkflowRun: (organizationId: string, agentId: string, runId: string, answer: string, questionAt: string) =>
      request<JsonObject>(`POST ${runPath}/answer`, on(organizationId, agentId, { run_id: runId }), {
        body: { answer, question_at: questionAt },
      }),

    approveWorkflowRun: (
      organizationId: string,
      agentId: string,
      runId: string,
      approved: boolean,
      checkpoint: unknown,
      resumeCount: number,
    ) =>
      request<JsonObject>(`POST ${runPath}/approve`, on(organizationId, agentId, { run_id: runId }), {
        body: { approved, checkpoint, resume_count: resumeCount },
      }),

    dismissWorkflowRun: (organizationId: string, agentId: string, runId: string, questionAt: string) =>
      request<unknown>(`POST ${runPath}/dismiss`, on(organizationId, agentId, { run_id: runId }), {
        body: { question_at: questionAt },
      }),

    dismissWorkflowRunStop: (organizationId: string, agentId: string, runId: string) =>
      request(`POST ${runPath}/stop_notice/dismissal`, on(organizationId, agentId, { run_id: runId })),

    retryWorkflowRun: (organizationId: string, agentId: string, runId: string) =>
      request<JsonObject>(`POST ${runPath}/retry`, on(organizationId, agentId, { run_id: runId })),

    answerQuestion: (
      organizationId: string,
      agentId: string,
      conversationId: string,
      questionId: string,
      answers: unknown,
    ) =>
      request<unknown>(
        'POST /agents/{id}/orlet/questions/{question_id}/answer',
        on(organizationId, agentId, { question_id: questionId }),
        { body: { conversation_id: conversationId, answers } },
      ),

    workflowProposal: (organizationId: string, agentId: string, proposalId: string, signal?: AbortSignal) =>
      request<WorkflowProposal>(`GET ${proposalPath}`, on(organizationId, agentId, { proposal: proposalId }), {
        signal,
      }),

    saveWorkflowProposal: (organizationId: string, agentId: string, proposalId: string, digest: string) =>
      request<WorkflowProposal>(`POST ${proposalPath}/save`, on(organizationId, agentId, { proposal: proposalId }), {
        body: { digest },
      }),

    reviseWorkflowProposal: (
      organizationId: string,
      agentId: string,
      proposalId: string,
      revision: { readonly digest: string; readonly model: string; readonly reasoning: string | null },
    ) =>
      request<WorkflowProposal>(`POST ${proposalPath}/revise`, on(organizationId, agentId, { proposal: proposalId }), {
        body: revision,
      }),

    workflowTriggers: (organizationId: string, agentId: string, signal?: AbortSignal) =>
      request<unknown>('GET /agents/{id}/orlet/workflow_triggers', ofAgent(organizationId, agentId), { signal }),

    workflowTrigger: (organizationId: string, agentId: string, triggerId: string, signal?: AbortSignal) =>
      request<unknown>(`GET ${triggerPath}`, on(organizationId, agentId, { trigger_id: triggerId }), { signal }),

    updateWorkflowTrigger: (organizationId: string, agentId: string, triggerId: string, body: JsonObject) =>
      request<unknown>(`PATCH ${triggerPath}`, on(organizationId, agentId, { trigger_id: triggerId }), { body }),

    removeWorkflowTrigger: (organizationId: string, agentId: string, triggerId: string) =>
      request<unknown>(`DELETE ${triggerPath}`, on(organizationId, agentId, { trigger_id: triggerId })),

    pauseWorkflowTrigger: (organizationId: string, agentId: string, triggerId: string) =>
      request<unknown>(`POST ${triggerPath}/pause`, on(organizationId, agentId, { trigger_id: triggerId })),

    resumeWorkflowTrigger: (organizationId: string, agentId: string, triggerId: string) =>
      request<unknown>(`POST ${triggerPath}/resume`, on(organizationId, agentId, { trigger_id: triggerId })),

    workflowTriggerReview: (organizationId: string, agentId: string, triggerId: string, signal?: AbortSignal) =>
      request<unknown>(`GET ${triggerPath}/review`, on(organizationId, agentId, { trigger_id: triggerId }), { signal }),

    resumeReviewedWorkflowTrigger: (organizationId: string, agentId: string, triggerId: string, digest: string) =>
      request<unknown>(`POST ${triggerPath}/review`, on(organizationId, agentId, { trigger_id: triggerId }), {
        body: { digest },
      }),

    workflowTriggerSkipped: (organizationId: string, agentId: string, triggerId: string, signal?: AbortSignal) =>
      request<unknown>(`GET ${triggerPath}/skipped`, on(organizationId, agentId, { trigger_id: triggerId }), {
        signal,
      }),

    runSkippedWorkflowEvent: (organizationId: string, agentId: string, triggerId: string, deliveryId: string) =>
      request<unknown>(
        `POST ${triggerPath}/skipped/{delivery_id}/run`,
        on(organizationId, agentId, { trigger_id: triggerId, delivery_id: deliveryId }),
      ),
  }
}
