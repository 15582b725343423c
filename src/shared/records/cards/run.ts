import {
  acceptedBy,
  anyText,
  areDistinct,
  count,
  httpsUrl,
  inferenceList,
  nonNegativeNumber,
  text,
  timestamp,
  z,
} from '../../schema.ts'
import { cardHead, explainsError, hasCardContent } from './head.ts'

const runStatus = z.enum(['queued', 'running', 'passed', 'failed', 'skipped', 'cancelled'])
export type RunStatus = z.infer<typeof runStatus>

const stepMembers = {
  id: text(200),
  name: text(200),
  status: runStatus,
  started_at: timestamp.optional(),
  duration_s: nonNegativeNumber.optional(),
  url: httpsUrl.optional(),
  log_tail: z
    .strictObject({ lines: z.array(anyText(500)).min(1).max(40), highlight: z.array(count).max(40).optional() })
    .refine(({ lines, highlight = [] }) => areDistinct(highlight) && highlight.every((index) => index < lines.length))
    .optional(),
  inference: inferenceList.optional(),
}

const leafStep = z.strictObject(stepMembers)
const innerStep = z.strictObject({ ...stepMembers, children: z.array(leafStep).max(50).optional() })
const topStep = z.strictObject({ ...stepMembers, children: z.array(innerStep).max(50).optional() })

export interface RunStep extends z.infer<typeof leafStep> {
  children?: RunStep[] | undefined
}

const runSpec = z
  .strictObject({
    ...cardHead,
    kind: z.literal('run'),
    run: z.strictObject({
      id: text(200),
      name: text(200),
      status: runStatus,
      started_at: timestamp,
      duration_s: nonNegativeNumber.optional(),
      trigger: text(120).optional(),
      commit: z.strictObject({ sha: text(64), message: text(300), url: httpsUrl.optional() }).optional(),
    }),
    steps: z.array<z.ZodType<RunStep>>(topStep).max(60),
  })
  .refine(explainsError)
  .refine((spec) => hasCardContent(spec, spec.steps.length > 0))
  .refine(({ run, steps }) => agreesWithSteps(run.status, steps))
  .refine(({ steps }) => {
    const ids = stepIds(steps)
    return ids.length <= 200 && areDistinct(ids)
  })
export type RunSpec = z.infer<typeof runSpec>

function stepIds(steps: readonly RunStep[]): string[] {
  return steps.flatMap((step) => [step.id, ...stepIds(step.children ?? [])])
}

/** Nested steps are left out: a failed step inside may have been retried. */
function agreesWithSteps(status: RunStatus, steps: readonly RunStep[]): boolean {
  const some = (...statuses: RunStatus[]) => steps.some((step) => statuses.includes(step.status))
  if (steps.length === 0) return true
  if (status === 'failed') return some('failed')
  if (status === 'running') return some('running', 'queued')
  return status !== 'passed' || !some('failed', 'running', 'queued')
}

export function validateRunSpec(value: unknown): RunSpec | null {
  return acceptedBy(runSpec, value)
}
