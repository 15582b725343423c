import { isObject, type JsonObject } from '#shared/checks.ts'
import { anything, filledText, listOf, object, orFalse, orNull, type Reader, recordOf, text } from '#shared/readers.ts'
import type { AgentCall, ApiRequest, ConversationCall, PageCall } from '../request.ts'
import {
  automation,
  automationsPage,
  type WorkflowDetail,
  workflowDetail,
  workflowProposal,
  workflowRun,
  workflowRunsPage,
  workflowRunTotals,
} from '../workflow-records.ts'

export interface WorkflowSummaries {
  readonly truncated: boolean
  readonly workflows: readonly { readonly path: string; readonly name: string; readonly description: string | null }[]
}

export interface WorkflowCatalog {
  readonly templates: readonly JsonObject[]
  readonly workflows: readonly WorkflowDetail[]
  readonly truncated: boolean
}

type AutomationCall = AgentCall & { readonly automationKey: string }
type RunCall = AgentCall & { readonly runId: string }
type ProposalCall = AgentCall & { readonly proposalId: string }
type TriggerCall = AgentCall & { readonly triggerId: string }

const workflowCatalog = recordOf<WorkflowCatalog>(
  { templates: listOf(object), workflows: listOf(workflowDetail), truncated: orFalse },
  {},
)
const listedSummaries = recordOf<WorkflowSummaries>(
  {
    truncated: orFalse,
    workflows: listOf(
      recordOf<WorkflowSummaries['workflows'][number]>({ path: filledText, name: text, description: orNull(text) }, {}),
    ),
  },
  {},
)

/** Older services answer with the whole catalog. */
const workflowSummaries: Reader<WorkflowSummaries> = (value) => {
  if (!isObject(value) || !Array.isArray(value.templates)) return listedSummaries(value)
  const catalog = workflowCatalog(value)
  return (
    catalog && {
      truncated: catalog.truncated,
      workflows: catalog.workflows.map(({ path, name, definition }) => ({
        path,
        name,
        description: orNull(text)(definition.description),
      })),
    }
  )
}

export function createWorkflowsApi(request: ApiRequest) {
  const base = '/agents/{agentId}/orlet'
  const automationPath = `${base}/automations/{automationKey}` as const
  const runPath = `${base}/workflow_runs/{runId}` as const
  const proposalPath = `${base}/workflow_proposals/{proposalId}` as const
  const triggerPath = `${base}/workflow_triggers/{triggerId}` as const

  return {
    automations: ({ cursor, ...call }: AgentCall & PageCall) =>
      request(`GET ${base}/automations`, call, automationsPage, { query: { cursor } }),

    automation: (call: AutomationCall) => request(`GET ${automationPath}`, call, automation),

    saveAutomation: ({
      definition,
      expectedRevision,
      ...call
    }: AutomationCall & { readonly definition: JsonObject; readonly expectedRevision: unknown }) =>
      request(`PUT ${automationPath}`, call, automation, { body: { definition, expected_revision: expectedRevision } }),

    runAutomation: ({ body, ...call }: AutomationCall & { readonly body: JsonObject }) =>
      request(`POST ${automationPath}/runs`, call, workflowRun, { body }),

    changeAutomationSchedule: ({ body, ...call }: AutomationCall & { readonly body: JsonObject }) =>
      request(`PUT ${automationPath}/schedule`, call, automation, { body }),

    changeAutomationEvent: ({ body, ...call }: AutomationCall & { readonly body: JsonObject }) =>
      request(`PUT ${automationPath}/events`, call, automation, { body }),

    async workflows({
      workflowPath,
      ...call
    }: AgentCall & { readonly workflowPath?: string }): Promise<WorkflowCatalog> {
      const answer = await request(`GET ${base}/workflows`, call, anything, { query: { workflow_path: workflowPath } })
      const catalog = workflowCatalog(answer)
      if (!catalog) throw new Error('Workflow details could not be loaded.')
      return catalog
    },

    workflowSummaries: (call: AgentCall) =>
      request(`GET ${base}/workflows`, call, workflowSummaries, { query: { view: 'summary' } }),

    workflowRuns: ({
      cursor,
      workflowPath,
      automationKey,
      view,
      ...call
    }: AgentCall &
      PageCall & { readonly workflowPath?: string; readonly automationKey?: string; readonly view?: string }) =>
      request(`GET ${base}/workflow_runs`, call, workflowRunsPage, {
        query: { cursor, workflow_path: workflowPath, automation_key: automationKey, view },
      }),

    workflowRunTotals: (call: AgentCall) => request(`GET ${base}/workflow_runs/summary`, call, workflowRunTotals),

    workflowRun: ({ decisionCursor, ...call }: RunCall & { readonly decisionCursor?: string | null }) =>
      request(`GET ${runPath}`, call, workflowRun, { query: { decision_cursor: decisionCursor } }),

    workflowStepOutput: (call: RunCall & { readonly stepId: string }) =>
      request.text(`GET ${runPath}/steps/{stepId}/output`, call),

    answerWorkflowRun: ({
      answer,
      questionAt,
      ...call
    }: RunCall & { readonly answer: string; readonly questionAt: string }) =>
      request(`POST ${runPath}/answer`, call, workflowRun, { body: { answer, question_at: questionAt } }),

    approveWorkflowRun: ({
      approved,
      checkpoint,
      resumeCount,
      ...call
    }: RunCall & { readonly approved: boolean; readonly checkpoint: unknown; readonly resumeCount: number }) =>
      request(`POST ${runPath}/approve`, call, workflowRun, {
        body: { approved, checkpoint, resume_count: resumeCount },
      }),

    dismissWorkflowRun: ({ questionAt, ...call }: RunCall & { readonly questionAt: string }) =>
      request.done(`POST ${runPath}/dismiss`, call, { body: { question_at: questionAt } }),

    dismissWorkflowRunStop: (call: RunCall) => request.done(`POST ${runPath}/stop_notice/dismissal`, call),

    retryWorkflowRun: (call: RunCall) => request(`POST ${runPath}/retry`, call, workflowRun),

    answerQuestion: ({
      answers,
      ...call
    }: ConversationCall & { readonly questionId: string; readonly answers: unknown }) =>
      request.done(`POST ${base}/questions/{questionId}/answer`, call, {
        body: { conversation_id: call.conversationId, answers },
      }),

    workflowProposal: (call: ProposalCall) => request(`GET ${proposalPath}`, call, workflowProposal),

    saveWorkflowProposal: ({ digest, ...call }: ProposalCall & { readonly digest: string }) =>
      request(`POST ${proposalPath}/save`, call, workflowProposal, { body: { digest } }),

    reviseWorkflowProposal: ({
      revision,
      ...call
    }: ProposalCall & {
      readonly revision: { readonly digest: string; readonly model: string; readonly reasoning: string | null }
    }) => request(`POST ${proposalPath}/revise`, call, workflowProposal, { body: revision }),

    workflowTriggers: (call: AgentCall) => request(`GET ${base}/workflow_triggers`, call, anything),

    workflowTrigger: (call: TriggerCall) => request(`GET ${triggerPath}`, call, anything),

    updateWorkflowTrigger: ({ body, ...call }: TriggerCall & { readonly body: JsonObject }) =>
      request(`PATCH ${triggerPath}`, call, anything, { body }),

    removeWorkflowTrigger: (call: TriggerCall) => request(`DELETE ${triggerPath}`, call, anything),

    pauseWorkflowTrigger: (call: TriggerCall) => request(`POST ${triggerPath}/pause`, call, anything),

    resumeWorkflowTrigger: (call: TriggerCall) => request(`POST ${triggerPath}/resume`, call, anything),

    workflowTriggerReview: (call: TriggerCall) => request(`GET ${triggerPath}/review`, call, anything),

    resumeReviewedWorkflowTrigger: ({ digest, ...call }: TriggerCall & { readonly digest: string }) =>
      request(`POST ${triggerPath}/review`, call, anything, { body: { digest } }),

    workflowTriggerSkipped: (call: TriggerCall) => request(`GET ${triggerPath}/skipped`, call, anything),

    runSkippedWorkflowEvent: (call: TriggerCall & { readonly deliveryId: string }) =>
      request(`POST ${triggerPath}/skipped/{deliveryId}/run`, call, anything),
  }
}
