import type { SubscriptionState } from '#ui/state/api/records.ts'
import { isSigningIn, type ModelSource, providerPlanState } from '../providers.ts'

/** `private`: the agent is shared, so no personal plan can pay. `setup`: the plan has to be connected. */
export type PanelContent = 'private' | 'setup' | 'loading' | 'models'

/** What stands beside the sources. */
export function panelContent(
  source: ModelSource,
  plans: SubscriptionState | null,
  isSetupAsked: boolean,
): PanelContent {
  if (source === 'quillmar') return 'models'
  if (!plans) return 'loading'
  if (!plans.available) return 'private'
  if (isSetupAsked || isSigningIn(plans)) return 'setup'
  const status = providerPlanState(plans, source)
  return status === 'connect' || status === 'reconnect' ? 'setup' : 'models'
}

export interface PlanReading {
  readonly data: SubscriptionState | null
  readonly pending: boolean
  readonly error: string | null
}

/** The line below the name of a source. */
export function sourceDescription(source: ModelSource, { data, error }: PlanReading): string {
  if (source === 'quillmar') return 'Usage-based'
  if (!data) return error ? 'Unavailable' : 'Loading…'
  if (!data.available) return 'Private agents only'
  const words = {
    ready: 'Connected',
    models_unavailable: 'Models unavailable',
    reconnect: 'Reconnect',
    connect: 'Connect',
  }
  return words[providerPlanState(data, source)]
}
