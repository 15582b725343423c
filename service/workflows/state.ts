import type { NewPart } from '../demo/build.ts'
import type { Agent, Conversation } from '../workspace.ts'

export type Json = Readonly<Record<string, unknown>>

/** What a command of a pipeline does when the demo's runs come to it. */
export interface Act {
  readonly ms?: number
  readonly output?: string
  readonly summary?: string
  /** Stops the first time, until the person has answered. */
  readonly asks?: string
  /** Breaks the first time. */
  readonly fails?: string
  readonly usd?: number
}

export interface Command {
  readonly name: string
  readonly detail?: string
  readonly recipient?: string
  readonly model?: string
}

export interface Pipeline {
  readonly commands: readonly Command[]
  readonly act?: Act
}

export interface Definition extends Json {
  readonly description?: string
  readonly steps: readonly DefinitionStep[]
}

export interface DefinitionStep extends Json {
  readonly id: string
  readonly pipeline?: string
  readonly when?: string
  readonly approval?: { readonly prompt: string; readonly preview?: string }
  readonly steps?: readonly DefinitionStep[]
  readonly parallel?: { readonly branches: readonly DefinitionStep[] }
}

interface Trigger {
  readonly id: string
  paused: boolean
  version_number: number
  revision: number
  input: Json
  budgets: Json
}

export interface Schedule extends Trigger {
  readonly key: string
  schedule: Json
  conversation_id: string
}

export interface EventTrigger extends Trigger {
  readonly subscription_key: string
  daily_limit: number
}

export interface SavedWorkflow {
  readonly key: string
  name: string
  definition: Definition
  revision: number
  readonly pipelines: Readonly<Record<string, Pipeline>>
  readonly schedules: Schedule[]
  readonly events: EventTrigger[]
  readonly subscriptions: readonly string[]
}

export interface Attempt {
  readonly id: string
  readonly definition_step_id: string
  readonly kind: string
  readonly attempt: number
  status: string
  readonly started_at: string
  finished_at: string | null
  output: string
  readonly [member: string]: unknown
}

export interface WorkflowRun {
  readonly id: string
  readonly workflow: SavedWorkflow
  readonly conversation: Conversation
  /** Stands among the messages of its conversation; otherwise only what it asks is told there. */
  readonly hasCard: boolean
  readonly source: string
  readonly startedAt: string
  readonly digest: string
  status: string
  finishedAt: string | null
  note: string | null
  error: string | null
  spentUsd: number
  resumeCount: number
  checkpoint: Json | null
  retryStepId: string | null
  isDismissed: boolean
  /** How each step stands, in the order in which they were reached. */
  readonly flow: Map<string, string>
  readonly approved: Map<string, boolean>
  readonly attempts: Attempt[]
}

export interface Proposal {
  readonly id: string
  digest: string
  saved: { at: string; by: { kind: string; name: string } } | null
  agent_steps: { model: string | null; reasoning: string | null; reasoning_mixed: boolean } | null
  starts: { kind: string; schedule?: Json; on: boolean; [member: string]: unknown } | null
  readonly path: string
  readonly name: string
  readonly definition: Definition
  readonly pipelines: Readonly<Record<string, Pipeline>>
  readonly [member: string]: unknown
}

export interface AgentWorkflows {
  readonly workflows: SavedWorkflow[]
  /** The newest first. */
  readonly runs: WorkflowRun[]
  readonly proposals: Proposal[]
}

const known = new WeakMap<Agent, AgentWorkflows>()

/** What an agent does by itself. */
export function workflowsOf(agent: Agent): AgentWorkflows {
  const workflows = known.get(agent) ?? { workflows: [], runs: [], proposals: [] }
  known.set(agent, workflows)
  return workflows
}

export interface Waiting {
  pending_question: Json | null
  waiting_runs: readonly object[]
  stopped_runs: readonly object[]
}

const waiting = new WeakMap<Conversation, Waiting>()

/** What a conversation asks of the person beside its messages. */
export function waitingOf(conversation: Conversation): Waiting {
  const one = waiting.get(conversation) ?? { pending_question: null, waiting_runs: [], stopped_runs: [] }
  waiting.set(conversation, one)
  return one
}

export const pathOf = ({ key }: Pick<SavedWorkflow, 'key'>): string => `workflows/${key}.quorrel`
export const digestOf = ({ key, revision }: Pick<SavedWorkflow, 'key' | 'revision'>): string =>
  `sha256-${key}-${revision}`
export const versionIdOf = ({ key, revision }: SavedWorkflow): string => `automation_version_${key}_${revision}`

export const proposalPart = ({ id, name, definition }: Proposal): NewPart => ({
  type: 'workflow_proposal',
  proposal_id: id,
  summary: [name, definition.description].filter(Boolean).join(': '),
})
