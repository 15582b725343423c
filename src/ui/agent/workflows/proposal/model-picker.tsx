import { Select } from '#ui/base/kit/select.tsx'
import type { WorkflowProposal } from '#ui/state/api/workflow-records.ts'
import { modelLabel } from '../texts/model-label.ts'

const reasoningLabels = new Map([
  ['default', 'Default reasoning'],
  ['minimal', 'Minimal'],
  ['low', 'Low'],
  ['medium', 'Medium'],
  ['high', 'High'],
  ['xhigh', 'Extra high'],
])

/** Stands for no wish at all. */
const defaultReasoning = 'default'

export interface ProposalModelPickerProps {
  proposal: WorkflowProposal
  agentSteps: NonNullable<WorkflowProposal['agent_steps']>
  disabled: boolean
  onChange: (model: string, reasoning: string | null) => void
}

/** With what model the agent steps of a proposal work, and how hard it thinks. */
export function ProposalModelPicker({ proposal, agentSteps, disabled, onChange }: ProposalModelPickerProps) {
  const { model, reasoning, reasoning_mixed } = agentSteps
  const { model_choices: models = [], reasoning_choices: reasonings = [] } = proposal
  const chosenReasoning = reasoning_mixed ? null : (reasoning ?? defaultReasoning)
  const effectiveModel = model !== null && models.includes(model) ? model : models[0]
  const change = (nextModel: string, nextReasoning: string | null) =>
    onChange(nextModel, nextReasoning === defaultReasoning ? null : nextReasoning)
  return (
    <div className="flex flex-wrap items-center gap-2 text-ui-compact text-fg-muted">
      Uses
      <Select
        size="sm"
        aria-label="Model for the agent steps"
        placeholder="Several models"
        disabled={disabled}
        value={model}
        options={[...new Set([...(model === null ? [] : [model]), ...models])].map((value) => ({
          value,
          label: modelLabel(value),
          disabled: !models.includes(value),
        }))}
        onValueChange={(next) => next !== model && change(next, chosenReasoning)}
      />
      <Select
        size="sm"
        aria-label="Reasoning for the agent steps"
        placeholder="Mixed reasoning"
        disabled={disabled || effectiveModel === undefined}
        value={chosenReasoning}
        options={[...new Set([defaultReasoning, ...reasonings, ...(reasoning ? [reasoning] : [])])].map((value) => ({
          value,
          label: reasoningLabels.get(value) ?? value,
        }))}
        onValueChange={(next) => {
          if (effectiveModel !== undefined && next !== chosenReasoning) change(effectiveModel, next)
        }}
      />
    </div>
  )
}
