import type { ModelChoice } from '#ui/state/api/records.ts'
import type { ConversationModel } from '#ui/state/conversation/types.ts'
import type { ModelPolicy, ModelSelection, Speed } from '#ui/state/delivery/types.ts'
import { isPlanProvider, type PlanProvider } from './providers.ts'

/** What decides which model answers. */
export interface ModelState {
  readonly choices: readonly ModelChoice[]
  readonly policy: ModelPolicy
  readonly currentModel: ConversationModel | null
  readonly defaultModel: ConversationModel | null
}

export interface ActiveModel {
  readonly selection: ModelSelection | null
  /** Among those of the service. */
  readonly choice: ModelChoice | undefined
  readonly levels: readonly string[]
  /** Empty when it is none of the levels. */
  readonly effort: string
  /** The personal plan that pays. */
  readonly plan: PlanProvider | null
}

const isSelection = (model: Partial<ModelSelection> | null): model is ModelSelection =>
  typeof model?.provider === 'string' && typeof model.model === 'string'

function selectionOf({ policy, currentModel, defaultModel }: ModelState): ModelSelection | null {
  const candidates = [
    defaultModel?.billing === 'subscription' ? defaultModel : null,
    'provider' in policy ? policy : null,
    'mode' in policy ? defaultModel : null,
    currentModel,
  ]
  return candidates.find((model) => isSelection(model as Partial<ModelSelection> | null)) as ModelSelection | null
}

export function activeModel(state: ModelState): ActiveModel {
  const { defaultModel } = state
  const selection = selectionOf(state) ?? null
  const choice = state.choices.find(
    ({ provider, model }) => provider === selection?.provider && model === selection?.model,
  )
  const levels = choice?.reasoning ?? []
  const effort = selection?.reasoning ?? choice?.default_reasoning ?? ''
  const provider = defaultModel?.billing === 'subscription' ? defaultModel.provider : undefined
  return {
    selection,
    choice,
    levels,
    effort: levels.includes(effort) ? effort : '',
    plan: isPlanProvider(provider) ? provider : null,
  }
}

export const selectionOfChoice = ({ provider, model, default_reasoning }: ModelChoice): ModelSelection => ({
  provider,
  model,
  reasoning: default_reasoning ?? null,
})

export const effortLabel = (level: string): string =>
  level === 'xhigh' ? 'Extra high' : level.charAt(0).toUpperCase() + level.slice(1)

/** The name of the maker stands beside it already. */
export const modelLabel = (label: string): string => label.replace(/^Claude\s+/, '')

/** What the button of the picker says. */
export function triggerTexts(
  { selection, choice, effort, plan }: ActiveModel,
  defaultModel: ConversationModel | null,
): { readonly label: string; readonly effort: string } {
  if (plan) {
    const [label = ''] = modelLabel(defaultModel?.label ?? defaultModel?.model ?? '').split(/\s/)
    return { label, effort: effortLabel(defaultModel?.reasoning ?? '') }
  }
  const label = choice ? modelLabel(choice.label) : selection?.model
  return { label: label ?? '', effort: effortLabel(effort) }
}

const speedWords: Readonly<Record<Speed, string>> = { regular: '', fast: ', fast mode', ultrafast: ', ultrafast mode' }

export function triggerName({ label, effort }: ReturnType<typeof triggerTexts>, speed: Speed, planName: string | null) {
  const name = `Model and reasoning: ${label || 'none'}${effort && `, ${effort}`}${speedWords[speed]}`
  return planName ? `${planName} plan ${label} ${effort}. ${name}` : name
}
