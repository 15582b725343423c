import { isObject, type JsonObject } from '#shared/checks.ts'
import {
  filledText,
  flag,
  listOf,
  number,
  object,
  or,
  orEmpty,
  orFalse,
  orNull,
  present,
  type Reader,
  readWhen,
  recordOf,
  text,
} from '#shared/readers.ts'
import type { CursorPage } from './records.ts'

/** Where a run waits for a decision, which goes back to the service with everything that came with it. */
export interface RunCheckpoint {
  readonly kind: string
  readonly prompt: string
  /** Details to review. */
  readonly preview?: string | null
}

/** What started a run. */
export interface EventOrigin {
  readonly source?: string | null
  readonly kind?: string | null
  readonly reference?: string | null
}

/** One attempt of one step. */
export interface WorkflowRunStep {
  readonly id: string
  readonly definition_step_id: string
  readonly kind: string
  readonly attempt: number
  readonly status: string
  readonly started_at?: string | null
  readonly finished_at?: string | null
  readonly exit_code?: number | null
  readonly model?: string | null
  readonly summary?: string | null
  readonly risk?: { readonly level: string; readonly reason?: string | null } | null
  /** It stopped to ask the person. */
  readonly stopped?: { readonly note?: string | null; readonly reason?: string | null } | null
  readonly waited?: { readonly reason?: string | null } | null
  readonly error?: string | null
  readonly output_preview: string
  readonly output_preview_complete: boolean
  readonly output_truncated: boolean
  /** The conversation that an agent had in this step. */
  readonly conversation_id?: string | null
}

export interface EvaluatorResult {
  readonly decision: string
  readonly reason?: string | null
  readonly source?: string | null
  readonly type?: string | null
  readonly probability?: number | null
  readonly probabilities?: JsonObject | null
  readonly score?: number | null
  readonly pass_at?: string | number | null
  readonly confidence?: number | null
  readonly threshold?: number | null
}

export interface RunDecision {
  readonly position: number
  readonly attempt: number
  readonly status: string
  readonly questions: readonly {
    readonly name: string
    readonly prompt: string
    readonly result?: EvaluatorResult | null
  }[]
  readonly attempted_at?: string | null
  readonly usage_confirmed: boolean
}

export interface DecisionHistory extends CursorPage {
  readonly items: readonly RunDecision[]
}

/** One execution of a workflow. Records of lists lack what comes after `flow_steps`. */
export interface WorkflowRun {
  readonly id: string
  readonly status: string
  readonly needs_you: boolean
  /** The agent's computer has stopped reporting. */
  readonly stalled: boolean
  readonly automation?: { readonly name: string } | null
  readonly workflow_path?: string | null
  readonly action?: string | null
  readonly source: string
  readonly started_by?: EventOrigin | null
  readonly started_at?: string | null
  /** For a run that stopped to ask, the time of the question, which names it in answers. */
  readonly finished_at?: string | null
  readonly wake_at?: string | null
  readonly note?: string | null
  readonly error?: string | null
  readonly spent_usd: number
  readonly budget_usd?: number | null
  readonly running_seconds: number
  readonly budget_seconds?: number | null
  readonly step_count: number
  readonly checkpoint?: RunCheckpoint | null
  /** With the checkpoint it names one pause. */
  readonly resume_count: number
  readonly can_approve: boolean
  readonly can_answer: boolean
  readonly can_dismiss: boolean
  readonly conversation_id?: string | null
  readonly workflow_digest?: string | null
  readonly flow_steps?: readonly { readonly definition_step_id: string; readonly status: string }[] | null
  readonly steps?: readonly WorkflowRunStep[] | null
  readonly decision_history?: DecisionHistory | null
  readonly retry_step_id?: string | null
}

export interface WorkflowRunsPage extends CursorPage {
  readonly items: readonly WorkflowRun[]
}

/** A step as a list shows it. */
export interface WorkflowStepRow {
  readonly id: string
  readonly title: string
  readonly actor: string
  readonly who: string
  readonly detail?: string | null
  readonly line?: string | null
  readonly conditional: boolean
  readonly depth: number
}

export interface AutomationSummary {
  readonly id: string
  readonly key: string
  readonly name: string
  readonly revision: number
}

export interface AutomationsPage extends CursorPage {
  readonly items: readonly AutomationSummary[]
}

/** Limits that are missing have their default. */
export interface RunBudgets {
  readonly run_budget_usd?: number | null
  readonly run_budget_seconds?: number | null
  readonly budget_usd?: number | null
  readonly budget_period?: string | null
}

export interface ScheduleSpec {
  readonly type: string
  readonly seconds?: number | null
  readonly expression?: string | null
  readonly timezone?: string | null
  /** What the seconds are counted from. */
  readonly anchor?: unknown
}

interface Trigger {
  readonly id: string
  readonly paused: boolean
  readonly version_number: number
  readonly revision: number
  readonly input: JsonObject
  readonly budgets: RunBudgets
  readonly can_pause: boolean
  readonly can_resume: boolean
  readonly can_remove: boolean
}

export interface AutomationSchedule extends Trigger {
  readonly key: string
  readonly schedule: ScheduleSpec
  readonly conversation_id: string
}

export interface EventTrigger extends Trigger {
  readonly subscription_key: string
  readonly daily_limit?: number | null
}

export interface Automation extends AutomationSummary {
  readonly can_manage: boolean
  readonly can_run: boolean
  readonly can_schedule: boolean
  readonly can_manage_events: boolean
  readonly version: {
    readonly id: string
    readonly definition: JsonObject
    readonly rows: readonly WorkflowStepRow[]
  }
  readonly schedules: readonly AutomationSchedule[]
  readonly event_triggers: readonly EventTrigger[]
  readonly event_subscriptions: readonly { readonly key: string }[]
}

export interface WorkflowDetail {
  readonly path: string
  readonly name: string
  readonly definition: JsonObject
  /** Names this version of the definition; runs record it. */
  readonly digest?: string | null
  readonly pipeline_checkpoints: JsonObject
  readonly pipeline_commands: JsonObject
  readonly error?: string | null
}

export interface WorkflowTotals {
  readonly workflow_path: string
  readonly runs: number
  readonly failed: number
  readonly spent_usd: number
  /** False while some cost is not known yet. */
  readonly cost_complete: boolean
  readonly last_run_at?: string | null
}

export interface WorkflowRunTotals {
  /** How many days are counted. */
  readonly days: number
  readonly workflows: readonly WorkflowTotals[]
}

/** What starts a proposed workflow. */
export interface ProposalStarts {
  readonly kind?: string | null
  readonly schedule?: JsonObject | null
  readonly found?: boolean | null
  readonly source?: string | null
  readonly event_kinds?: readonly string[] | null
  readonly min_severity?: string | null
  readonly daily_limit?: number | null
  readonly run_budget_usd?: number | null
  readonly run_seconds?: number | null
  readonly on?: boolean | null
}

/** A workflow that an agent proposes in a conversation. */
export interface WorkflowProposal {
  readonly id: string
  /** The version that the person sees; changes name it. */
  readonly digest: string
  readonly base_digest?: string | null
  readonly path: string
  readonly name?: string | null
  readonly definition: JsonObject
  readonly pipeline_checkpoints?: JsonObject
  readonly pipeline_commands?: JsonObject
  readonly native_rows?: readonly WorkflowStepRow[] | null
  readonly starts?: ProposalStarts | null
  readonly saved?: {
    readonly at?: string | null
    readonly by: { readonly kind?: string | null; readonly name?: string | null }
  } | null
  readonly can_save?: boolean
  readonly can_manage?: boolean
  readonly can_set_trigger?: boolean
  readonly can_revise?: boolean
  readonly trigger_error?: string | null
  readonly error?: string | null
  readonly stale?: boolean
  readonly runs_on_earlier_version?: number
  readonly agent_steps?: {
    readonly model: string | null
    readonly reasoning: string | null
    readonly reasoning_mixed?: boolean
  } | null
  readonly model_choices?: readonly string[]
  readonly reasoning_choices?: readonly string[]
}

const count = or(number, 0)
const plain = or(text, '')
const record = or(object, {})
const pagination = recordOf<NonNullable<CursorPage['pagination']>>({}, { next: text })

const checkpoint = readWhen(
  (value): value is RunCheckpoint =>
    isObject(value) &&
    typeof value.kind === 'string' &&
    typeof value.prompt === 'string' &&
    (value.preview === undefined || value.preview === null || typeof value.preview === 'string'),
)

const runStep = recordOf<WorkflowRunStep>(
  {
    id: filledText,
    definition_step_id: plain,
    kind: plain,
    attempt: or(number, 1),
    status: plain,
    output_preview: plain,
    output_preview_complete: or(flag, true),
    output_truncated: orFalse,
  },
  {
    started_at: text,
    finished_at: text,
    exit_code: number,
    model: text,
    summary: text,
    risk: recordOf<NonNullable<WorkflowRunStep['risk']>>({ level: text }, { reason: text }),
    stopped: recordOf<NonNullable<WorkflowRunStep['stopped']>>({}, { note: text, reason: text }),
    waited: recordOf<NonNullable<WorkflowRunStep['waited']>>({}, { reason: text }),
    error: text,
    conversation_id: text,
  },
)

const evaluatorResult = recordOf<EvaluatorResult>(
  { decision: text },
  {
    reason: text,
    source: text,
    type: text,
    probability: number,
    probabilities: object,
    score: number,
    pass_at: readWhen((value) => typeof value === 'string' || typeof value === 'number'),
    confidence: number,
    threshold: number,
  },
)

const decision = recordOf<RunDecision>(
  {
    position: count,
    attempt: or(number, 1),
    status: plain,
    questions: orEmpty(
      recordOf<RunDecision['questions'][number]>({ name: plain, prompt: plain }, { result: evaluatorResult }),
    ),
    usage_confirmed: orFalse,
  },
  { attempted_at: text },
)

const decisionHistory = recordOf<DecisionHistory>({ items: listOf(decision) }, { pagination })

export const workflowRun = recordOf<WorkflowRun>(
  {
    id: filledText,
    status: plain,
    needs_you: orFalse,
    stalled: orFalse,
    source: plain,
    spent_usd: count,
    running_seconds: count,
    step_count: count,
    resume_count: count,
    can_approve: orFalse,
    can_answer: orFalse,
    can_dismiss: orFalse,
  },
  {
    automation: recordOf<{ readonly name: string }>({ name: filledText }, {}),
    workflow_path: text,
    action: text,
    started_by: recordOf<EventOrigin>({}, { source: text, kind: text, reference: text }),
    started_at: text,
    finished_at: text,
    wake_at: text,
    note: text,
    error: text,
    budget_usd: number,
    budget_seconds: number,
    checkpoint,
    conversation_id: text,
    workflow_digest: text,
    flow_steps: listOf(
      recordOf<{ readonly definition_step_id: string; readonly status: string }>(
        { definition_step_id: text, status: text },
        {},
      ),
    ),
    steps: listOf(runStep),
    decision_history: decisionHistory,
    retry_step_id: text,
  },
)

export const workflowRunsPage = recordOf<WorkflowRunsPage>({ items: listOf(workflowRun) }, { pagination })

const stepRow = recordOf<WorkflowStepRow>(
  { id: plain, title: text, actor: plain, who: plain, conditional: orFalse, depth: count },
  { detail: text, line: text },
)

const automationSummary = { id: filledText, key: filledText, name: text, revision: number }

export const automationsPage = recordOf<AutomationsPage>(
  { items: listOf(recordOf<AutomationSummary>(automationSummary, {})) },
  { pagination },
)

const budgets = recordOf<RunBudgets>(
  {},
  { run_budget_usd: number, run_budget_seconds: number, budget_usd: number, budget_period: text },
)

const trigger = {
  id: filledText,
  paused: orFalse,
  version_number: count,
  revision: count,
  input: record,
  budgets: or(budgets, {}),
  can_pause: orFalse,
  can_resume: orFalse,
  can_remove: orFalse,
}

const schedule = recordOf<AutomationSchedule>(
  {
    ...trigger,
    key: filledText,
    schedule: recordOf<ScheduleSpec>(
      { type: text },
      { seconds: number, expression: text, timezone: text, anchor: present },
    ),
    conversation_id: or(text, 'main'),
  },
  {},
)

const eventTrigger = recordOf<EventTrigger>({ ...trigger, subscription_key: filledText }, { daily_limit: number })

export const automation = recordOf<Automation>(
  {
    ...automationSummary,
    can_manage: orFalse,
    can_run: orFalse,
    can_schedule: orFalse,
    can_manage_events: orFalse,
    version: recordOf<Automation['version']>({ id: filledText, definition: record, rows: orEmpty(stepRow) }, {}),
    schedules: orEmpty(schedule),
    event_triggers: orEmpty(eventTrigger),
    event_subscriptions: orEmpty(recordOf<{ readonly key: string }>({ key: filledText }, {})),
  },
  {},
)

export const workflowDetail = recordOf<WorkflowDetail>(
  { path: filledText, name: text, definition: record, pipeline_checkpoints: record, pipeline_commands: record },
  { digest: text, error: text },
)

export const workflowRunTotals = recordOf<WorkflowRunTotals>(
  {
    days: number,
    workflows: listOf(
      recordOf<WorkflowTotals>(
        { workflow_path: filledText, runs: count, failed: count, spent_usd: count, cost_complete: orFalse },
        { last_run_at: text },
      ),
    ),
  },
  {},
)

const proposalStarts = recordOf<ProposalStarts>(
  {},
  {
    kind: text,
    schedule: object,
    found: flag,
    source: text,
    event_kinds: listOf(text),
    min_severity: text,
    daily_limit: number,
    run_budget_usd: number,
    run_seconds: number,
    on: flag,
  },
)

export const workflowProposal: Reader<WorkflowProposal> = recordOf<WorkflowProposal>(
  { id: filledText, digest: text, path: text, definition: object },
  {
    base_digest: text,
    name: text,
    pipeline_checkpoints: object,
    pipeline_commands: object,
    native_rows: listOf(stepRow),
    starts: proposalStarts,
    saved: recordOf<NonNullable<WorkflowProposal['saved']>>(
      {
        by: or(
          recordOf<{ readonly kind?: string | null; readonly name?: string | null }>({}, { kind: text, name: text }),
          {},
        ),
      },
      { at: text },
    ),
    can_save: flag,
    can_manage: flag,
    can_set_trigger: flag,
    can_revise: flag,
    trigger_error: text,
    error: text,
    stale: flag,
    runs_on_earlier_version: number,
    agent_steps: recordOf<NonNullable<WorkflowProposal['agent_steps']>>(
      { model: orNull(text), reasoning: orNull(text) },
      { reasoning_mixed: flag },
    ),
    model_choices: listOf(text),
    reasoning_choices: listOf(text),
  },
)
