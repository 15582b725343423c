import type { WorkflowProposal, WorkflowStepRow } from '#ui/state/api/workflow-records.ts'
import { buildWorkflowSteps, pipelineEntries, type WorkflowStep } from '../model/build-steps.ts'
import { humanizeStepId } from '../model/names.ts'
import { recipientLabel, stepDescription } from '../model/step-texts.ts'
import { modelLabel } from '../texts/model-label.ts'

const maxSteps = 256

export interface ProposalRows {
  readonly rows: readonly WorkflowStepRow[]
  /** Which models the steps use, when somebody can say so in a few words. */
  readonly models: string | null
  /** Whoever saves the workflow has seen all of it. */
  readonly isComplete: boolean
}

interface Work {
  readonly actor: string
  readonly who: string
  readonly detail: string | null
}

const textOf = (value: unknown): string | null => (typeof value === 'string' && value ? value : null)

function modelsOf(commands: WorkflowProposal['pipeline_commands']): Set<string> {
  const models = Object.keys(commands ?? {})
    .flatMap((pipeline) => pipelineEntries(commands, pipeline))
    .filter(({ name }) => name === 'openclaw.agent')
    .map(({ model }) => textOf(model))
  return new Set(models.filter((model) => model !== null))
}

function agentActor(model: string | null): string {
  const maker = model?.split('/', 1)[0]
  return model?.includes('/') && (maker === 'anthropic' || maker === 'openai') ? maker : 'agent'
}

/** What a step does, one entry for each command and for what it asks the person. */
function worksOf(
  step: WorkflowStep,
  commands: WorkflowProposal['pipeline_commands'],
  namesModels: boolean,
): readonly Work[] {
  const works = pipelineEntries(commands, step.command).flatMap((command): Work[] => {
    const detail = textOf(command.detail)
    const model = textOf(command.model)
    const recipient = textOf(command.recipient)
    switch (command.name) {
      case 'sandbox.exec':
        return [{ actor: 'sandbox', who: 'Command', detail }]
      case 'orlet.send':
      case 'orlet.ask': {
        const kind = command.name === 'orlet.ask' ? 'ask' : 'send'
        const who = recipientLabel({ kind, ...(recipient && { recipient }) }) ?? 'Message'
        return [{ actor: 'message', who, detail }]
      }
      case 'openclaw.agent':
        return [{ actor: agentActor(model), who: namesModels && model ? modelLabel(model) : 'Agent', detail }]
      default:
        return []
    }
  })
  const kind = step.ownKind ?? step.kind
  if (kind !== 'approval' && kind !== 'input') return works
  return [...works, { actor: 'you', who: kind === 'approval' ? 'Your approval' : 'Your answer', detail: step.prompt }]
}

function joinWorks(works: readonly Work[], command: string | null): Work {
  const [first] = works
  if (!first) return { actor: 'command', who: 'Command', detail: command }
  if (works.length === 1) return first
  const names = [...new Set(works.map(({ who }) => who))]
  const who = names.length > 2 ? `${first.who} +${names.length - 1}` : names.join(' → ')
  return { actor: first.actor, who, detail: works.map((work) => `${work.who}: ${work.detail ?? '—'}`).join('\n') }
}

function groupWords({ kind, repeat }: WorkflowStep): string | null {
  if (kind === 'parallel') return 'In parallel'
  if (repeat) return repeat.max === 1 ? 'Up to 1 round' : `Up to ${repeat.max} rounds`
  return kind === 'loop' ? 'For each' : null
}

/** A group that does something itself says that too. */
function workOf(step: WorkflowStep, works: readonly Work[]): Work {
  const group = groupWords(step)
  if (group === null) return joinWorks(works, step.command)
  if (step.command === null && works.length === 0) return { actor: 'group', who: group, detail: null }
  const own = joinWorks(works, step.command)
  return { ...own, who: `${group} · ${own.who}` }
}

/** The steps of a proposal as the list that the person reads before saving it. */
export function buildProposalRows(proposal: WorkflowProposal): ProposalRows {
  const { native_rows, definition, pipeline_checkpoints, pipeline_commands } = proposal
  if (native_rows) return { rows: native_rows, models: null, isComplete: true }
  const { steps, truncated, omitted } = buildWorkflowSteps(
    definition,
    pipeline_checkpoints,
    maxSteps,
    pipeline_commands,
  )
  const models = modelsOf(pipeline_commands)
  const rows: WorkflowStepRow[] = []
  const addRows = (list: readonly WorkflowStep[], depth: number) => {
    for (const step of list) {
      rows.push({
        id: `${rows.length}:${step.id}`,
        title: humanizeStepId(step.id),
        ...workOf(step, worksOf(step, pipeline_commands, models.size > 1)),
        line: stepDescription(step),
        conditional: step.condition !== null || step.repeat !== null,
        depth,
      })
      addRows(step.children, depth + 1)
    }
  }
  addRows(steps, 0)
  const [only] = models
  return {
    rows,
    models: only === undefined ? null : models.size === 1 ? modelLabel(only) : `${models.size} models`,
    isComplete: !truncated && !omitted,
  }
}
