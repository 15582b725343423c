import type { Message } from '../workspace.ts'
import {
  digestOf,
  type Json,
  pathOf,
  type Pipeline,
  type SavedWorkflow,
  versionIdOf,
  type WorkflowRun,
} from './state.ts'

const dayMs = 86_400_000
const budget = { budget_usd: 2, budget_seconds: 600 }

/** Without the time in which the run waited. */
const secondsOf = ({ attempts }: WorkflowRun) =>
  attempts.reduce((sum, { started_at, finished_at }) => {
    const end = finished_at ? Date.parse(finished_at) : Date.now()
    return sum + Math.round((end - Date.parse(started_at)) / 1000)
  }, 0)

/** A run as lists tell of it. */
export function runSummary(run: WorkflowRun): Json & { readonly id: string } {
  const { workflow, status } = run
  return {
    id: run.id,
    status,
    needs_you: status === 'blocked',
    stalled: false,
    automation: { name: workflow.name },
    workflow_path: pathOf(workflow),
    source: run.source,
    started_by: null,
    started_at: run.startedAt,
    finished_at: run.finishedAt,
    wake_at: null,
    note: run.note,
    error: run.error,
    spent_usd: run.spentUsd,
    running_seconds: secondsOf(run),
    ...budget,
    step_count: run.attempts.length,
    checkpoint: run.checkpoint,
    resume_count: run.resumeCount,
    can_approve: status === 'needs_approval',
    can_answer: status === 'blocked',
    can_dismiss: status === 'blocked',
    conversation_id: run.conversation.id,
    workflow_digest: run.digest,
    flow_steps: [...run.flow].map(([definition_step_id, state]) => ({ definition_step_id, status: state })),
  }
}

const previewLength = 400

/** Messages carry a run as it is, so theirs is published again whenever it changes. */
export const runMessage = (run: WorkflowRun): Message => ({
  id: `msg_${run.id}`,
  role: 'assistant',
  text: '',
  created_at: run.startedAt,
  schema_version: 1,
  parts: [
    {
      id: `part_${run.id}`,
      type: 'workflow_run',
      run_id: run.id,
      summary: `Ran ${run.workflow.name}`,
      run: runSummary(run),
    },
  ],
})

/** A run with its steps. */
export const runDetail = (run: WorkflowRun): object => ({
  ...runSummary(run),
  steps: run.attempts.map(({ output, ...attempt }) => ({
    ...attempt,
    output_preview: output.slice(0, previewLength),
    output_preview_complete: output.length <= previewLength,
    output_truncated: false,
  })),
  decision_history: null,
  retry_step_id: run.retryStepId,
})

/** The same commands as the tables that come with a workflow. */
export const commandTable = (pipelines: Readonly<Record<string, Pipeline>>): object =>
  Object.fromEntries(Object.entries(pipelines).map(([name, { commands }]) => [name, commands]))

const permissions = (paused: boolean) => ({ can_pause: !paused, can_resume: paused, can_remove: true })

export const automationSummary = (workflow: SavedWorkflow) => ({
  id: `automation_${workflow.key}`,
  key: workflow.key,
  name: workflow.name,
  revision: workflow.revision,
})

/** What a step is called in the rows that the service itself makes. */
const actorOf = (pipeline: Pipeline | undefined) => {
  const name = pipeline?.commands[0]?.name
  if (name === 'openclaw.agent') return { actor: 'agent', who: 'Agent' }
  return name?.startsWith('orlet.') ? { actor: 'message', who: 'Message' } : { actor: 'command', who: 'Command' }
}

export const automationRecord = (workflow: SavedWorkflow, canManage: boolean): object => ({
  ...automationSummary(workflow),
  can_manage: canManage,
  can_run: true,
  can_schedule: canManage,
  can_manage_events: canManage,
  version: {
    id: versionIdOf(workflow),
    definition: workflow.definition,
    rows: workflow.definition.steps.map(({ id, pipeline, approval, description, when }) => ({
      id,
      title: id.charAt(0).toUpperCase() + id.slice(1).replaceAll('_', ' '),
      ...(approval ? { actor: 'you', who: 'Your approval' } : actorOf(workflow.pipelines[pipeline ?? ''])),
      detail: approval?.prompt ?? workflow.pipelines[pipeline ?? '']?.commands[0]?.detail ?? null,
      line: description ?? null,
      conditional: when !== undefined,
      depth: 0,
    })),
  },
  schedules: workflow.schedules.map((schedule) => ({ ...schedule, ...permissions(schedule.paused) })),
  event_triggers: workflow.events.map((trigger) => ({ ...trigger, ...permissions(trigger.paused) })),
  event_subscriptions: workflow.subscriptions.map((key) => ({ key })),
})

export const workflowDetail = (workflow: SavedWorkflow): object => ({
  path: pathOf(workflow),
  name: workflow.name,
  definition: workflow.definition,
  digest: digestOf(workflow),
  pipeline_checkpoints: {},
  pipeline_commands: commandTable(workflow.pipelines),
})

export function runTotals(workflow: SavedWorkflow, runs: readonly WorkflowRun[]): object {
  const recent = runs.filter((run) => run.workflow === workflow && Date.parse(run.startedAt) > Date.now() - 30 * dayMs)
  return {
    workflow_path: pathOf(workflow),
    runs: recent.length,
    failed: recent.filter(({ status }) => status === 'failed' || status === 'step_failed').length,
    spent_usd: recent.reduce((sum, { spentUsd }) => sum + spentUsd, 0),
    cost_complete: recent.every(({ finishedAt }) => finishedAt !== null),
    last_run_at: recent[0]?.startedAt ?? null,
  }
}
