import type { SubscriptionState } from '#ui/state/api/records.ts'

/** Whose personal plans an agent can answer on, with the names of the plans. */
export const planNames = { anthropic: 'Claude', openai: 'ChatGPT', xai: 'Grok' } as const
export type PlanProvider = keyof typeof planNames
export const planProviders = Object.keys(planNames) as readonly PlanProvider[]

export const isPlanProvider = (provider: string | null | undefined): provider is PlanProvider =>
  provider != null && Object.hasOwn(planNames, provider)

/** Who pays for the answers: the organization's usage, or a personal plan. */
export type ModelSource = 'quillmar' | PlanProvider
export const modelSources: readonly ModelSource[] = ['quillmar', ...planProviders]
export const sourceNames: Readonly<Record<ModelSource, string>> = { quillmar: 'Quillmar', ...planNames }

export type PlanStatus = 'ready' | 'models_unavailable' | 'reconnect' | 'connect'

/** How far a person has come with connecting the plan. */
export function providerPlanState(state: SubscriptionState, provider: PlanProvider): PlanStatus {
  const profiles = (state.profiles ?? []).filter((profile) => profile.provider === provider)
  const isReady = state.ready_providers
    ? state.ready_providers.includes(provider)
    : profiles.some(({ usable }) => usable !== false)
  if (!isReady) return profiles.length > 0 ? 'reconnect' : 'connect'
  return state.models?.some((model) => model.provider === provider) ? 'ready' : 'models_unavailable'
}

/** Sign-ins that are under way, and wait for the person or the provider. */
export const isSigningIn = ({ login }: SubscriptionState): boolean => login != null && !login.done
