import type { WorkflowRun } from '#ui/state/api/workflow-records.ts'
import { stepsWithin, type WorkflowStep } from './build-steps.ts'

/** How far a run came with each step; null when it ran another version of the workflow, or other steps. */
export function statusesFromFlow(
  { workflow_digest, flow_steps }: Pick<WorkflowRun, 'workflow_digest' | 'flow_steps'>,
  digest: string | null | undefined,
  steps: readonly WorkflowStep[],
): ReadonlyMap<string, string> | null {
  if (!digest || workflow_digest !== digest || !flow_steps) return null
  const known = new Set(stepsWithin(steps).map(({ id }) => id))
  if (!flow_steps.every(({ definition_step_id }) => known.has(definition_step_id))) return null
  return new Map(flow_steps.map(({ definition_step_id, status }) => [definition_step_id, status]))
}

/** The step to look at first. */
export function firstUnsettledStep(
  { status, flow_steps }: Pick<WorkflowRun, 'status' | 'flow_steps'>,
  statuses: ReadonlyMap<string, string> | null,
): string | null {
  if (!statuses) return null
  const unsettled = flow_steps?.find((step) => step.status !== 'succeeded')
  const last = status === 'succeeded' ? undefined : flow_steps?.at(-1)
  return (unsettled ?? last)?.definition_step_id ?? null
}
