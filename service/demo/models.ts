import type { ModelSelection } from '../workspace.ts'

const efforts = ['low', 'medium', 'high']

export const modelChoices = [
  { provider: 'anthropic', model: 'sonnet', label: 'Sonnet 4.5', cost_tier: 2 },
  { provider: 'anthropic', model: 'opus', label: 'Opus 4.5', cost_tier: 4 },
  { provider: 'openai', model: 'standard', label: 'GPT-5', cost_tier: 3 },
].map((choice) => ({
  ...choice,
  available: true,
  reasoning: efforts,
  default_reasoning: 'medium',
  speeds: [] as string[],
}))

export const defaultModel: ModelSelection = {
  provider: 'anthropic',
  model: 'sonnet',
  label: 'Sonnet 4.5',
  reasoning: 'high',
  billing: 'platform',
}
