import type { ModelChoice, SubscriptionModel, SubscriptionState } from '#ui/state/api/records.ts'
import type { ModelSource } from './providers.ts'
import { modelLabel } from './selection.ts'

export interface ModelRow {
  readonly key: string
  readonly label: string
  /** Whose logo stands beside it. */
  readonly maker: string
  /** What it costs, from 1 to 4. */
  readonly tier?: number
  readonly disabled: boolean
  /** In the plan. */
  readonly included: boolean
}

/** Some providers only pass on the models of others. */
export const makerOf = (provider: string, model: string): string =>
  provider === 'openrouter' || provider === 'allmodels' ? model.split('/', 1)[0]! : provider

export const choiceKey = ({ provider, model }: Pick<ModelChoice, 'provider' | 'model'>): string =>
  JSON.stringify([provider, model])

function versionOf(id: string): number[] | null {
  const found = /^gpt-(\d+(?:\.\d+)*)(?:-|$)/i.exec(id)
  return found ? found[1]!.split('.').map(Number) : null
}

/** The newest models of OpenAI first; all others keep their order. */
export function comparePlanModels(a: SubscriptionModel, b: SubscriptionModel): number {
  if (a.provider !== 'openai' || b.provider !== 'openai') return 0
  const [first, second] = [versionOf(a.id), versionOf(b.id)]
  if (!first || !second) return Number(second !== null) - Number(first !== null)
  for (let part = 0; part < Math.max(first.length, second.length); part++) {
    const difference = (second[part] ?? 0) - (first[part] ?? 0)
    if (difference !== 0) return difference
  }
  return 0
}

export function modelRows(
  source: ModelSource,
  choices: readonly ModelChoice[],
  plans: SubscriptionState | null,
): ModelRow[] {
  if (source === 'quillmar') {
    return choices.map((choice) => ({
      key: choiceKey(choice),
      label: modelLabel(choice.label),
      maker: makerOf(choice.provider, choice.model),
      tier: choice.cost_tier,
      disabled: !choice.available,
      included: false,
    }))
  }
  return (plans?.models ?? [])
    .filter(({ provider }) => provider === source)
    .toSorted(comparePlanModels)
    .map(({ id, name, provider }) => ({
      key: id,
      label: modelLabel(name),
      maker: provider,
      disabled: false,
      included: true,
    }))
}

/** Rows whose name holds every word. */
export function findModels(rows: readonly ModelRow[], search: string): readonly ModelRow[] {
  const words = search.trim().toLowerCase().split(/\s+/)
  return rows.filter(({ label }) => words.every((word) => label.toLowerCase().includes(word)))
}
