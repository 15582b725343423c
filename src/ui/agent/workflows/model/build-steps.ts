import { isObject, type JsonObject } from '#shared/checks.ts'

export interface WorkflowStep {
  /** Unique in its list. */
  readonly id: string
  readonly kind: string
  /** The pipeline that the step runs. */
  readonly command: string | null
  readonly recipient?: string
  readonly description: string | null
  /** What an approval or a question asks. */
  readonly prompt: string | null
  /** The step runs only when this holds. */
  readonly condition: string | null
  readonly repeat: { readonly max: number; readonly until: string } | null
  /** Of a loop or a parallel step that does something itself: what that would be alone. */
  readonly ownKind: string | null
  readonly children: readonly WorkflowStep[]
}

export interface WorkflowModel {
  readonly steps: readonly WorkflowStep[]
  /** There were more steps than the budget allows. */
  readonly truncated: boolean
  /** Something else of the definition is not among the steps: it lies too deep, or cannot be told apart. */
  readonly omitted: boolean
}

interface Checkpoint {
  readonly kind: string
  readonly prompt: string | null
}

const defaultBudget = 64
const deepestLevel = 4

const textOf = (value: unknown): string | null => (typeof value === 'string' ? value : null)
const isPresent = (value: unknown): boolean => value !== undefined && value !== null

/** What a table holds for a pipeline. */
export function pipelineEntries(table: JsonObject | null | undefined, pipeline: string | null): readonly JsonObject[] {
  const entries = pipeline !== null && table && Object.hasOwn(table, pipeline) ? table[pipeline] : null
  return Array.isArray(entries) ? entries.filter((entry) => isObject(entry)) : []
}

function kindOfPipeline(pipeline: string | null): string {
  if (pipeline?.startsWith('openclaw.agent')) return 'agent'
  if (pipeline?.startsWith('orlet.ask')) return 'ask'
  return pipeline?.startsWith('orlet.send') ? 'send' : 'pipeline'
}

function promptOf({ approval, input }: JsonObject): string | null {
  if (typeof approval === 'string') return approval
  return (isObject(approval) && textOf(approval.prompt)) || (isObject(input) && textOf(input.prompt)) || null
}

function repeatOf({ repeat }: JsonObject): WorkflowStep['repeat'] {
  if (!isObject(repeat) || typeof repeat.max !== 'number' || typeof repeat.until !== 'string') return null
  return { max: repeat.max, until: repeat.until }
}

/** Reads the steps of a workflow's definition, whatever it holds. */
export function buildWorkflowSteps(
  definition: JsonObject,
  checkpointTable: JsonObject = {},
  budget: number = defaultBudget,
  commandTable: JsonObject = {},
): WorkflowModel {
  let left = budget
  let truncated = false
  let omitted = false

  const takeOne = (): boolean => {
    if (left > 0) left--
    else truncated = true
    return !truncated
  }

  function readList(list: unknown, level: number): WorkflowStep[] {
    if (!Array.isArray(list)) {
      if (isPresent(list)) omitted = true
      return []
    }
    if (level > deepestLevel) {
      if (list.length > 0) omitted = true
      return []
    }
    const ids = new Set<string>()
    const steps: WorkflowStep[] = []
    for (const entry of list) {
      if (!isObject(entry) || typeof entry.id !== 'string' || ids.has(entry.id)) omitted = true
      else {
        ids.add(entry.id)
        if (takeOne()) steps.push(readStep(entry, entry.id, level))
      }
    }
    return steps
  }

  function readChildren({ parallel, steps }: JsonObject, level: number): WorkflowStep[] {
    const hasBranches = isObject(parallel) && isPresent(parallel.branches)
    if (isPresent(parallel) && (!isObject(parallel) || (hasBranches && isPresent(steps)))) omitted = true
    return readList(hasBranches ? parallel.branches : steps, level + 1)
  }

  function readStep(entry: JsonObject, id: string, level: number): WorkflowStep {
    const { approval, input, parallel, for_each, repeat, description } = entry
    const command = textOf(entry.pipeline)
    const checkpoints = pipelineEntries(checkpointTable, command).map(({ kind, prompt }): Checkpoint => ({
      kind: textOf(kind) ?? 'approval',
      prompt: textOf(prompt),
    }))
    const asksItself = isPresent(approval) || isPresent(input)
    const ownCheckpoint = !asksItself && checkpoints.length === 1 ? checkpoints[0] : undefined
    const children = readChildren(entry, level)
    if (!ownCheckpoint) {
      for (const [index, { kind, prompt }] of checkpoints.entries()) {
        if (!takeOne()) break
        children.push(checkpointStep(`${id}-${kind}-${index + 1}`, kind, prompt))
      }
    }
    const plainKind = ownCheckpoint?.kind ?? kindOfPipeline(command)
    const groupKind = isObject(parallel) ? 'parallel' : isPresent(for_each) || isObject(repeat) ? 'loop' : null
    const recipient = textOf(pipelineEntries(commandTable, command)[0]?.recipient)
    return {
      id,
      kind: isPresent(approval) ? 'approval' : isPresent(input) ? 'input' : (groupKind ?? plainKind),
      command,
      ...(recipient !== null && { recipient }),
      description: textOf(description)?.trim() || null,
      prompt: promptOf(entry) ?? ownCheckpoint?.prompt ?? null,
      condition: textOf(entry.condition) ?? textOf(entry.when),
      repeat: repeatOf(entry),
      ownKind: groupKind && !asksItself && command !== null ? plainKind : null,
      children,
    }
  }

  const steps = readList(definition.steps, 0)
  return { steps, truncated, omitted }
}

const checkpointStep = (id: string, kind: string, prompt: string | null): WorkflowStep => ({
  id,
  kind,
  command: null,
  description: null,
  prompt,
  condition: null,
  repeat: null,
  ownKind: null,
  children: [],
})

/** A step with everything below it. */
export const stepsWithin = (steps: readonly WorkflowStep[]): WorkflowStep[] =>
  steps.flatMap((step) => [step, ...stepsWithin(step.children)])
