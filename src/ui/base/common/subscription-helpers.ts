import { errorText, serviceUnavailableCode } from '#shared/api-error.ts'

export interface AgentScope {
  readonly userId: string
  readonly organizationId: string
  readonly agentId: string
}

/** The part of an agent's subscription settings that these rules read. */
export interface ProviderSettings {
  readonly methods?: readonly { readonly id: string }[]
}

/** The service has taken an update, and a later read will show it. */
export interface PendingUpdate {
  readonly pending: unknown
  readonly profile_id?: string
}

const isPending = (answer: object): answer is PendingUpdate => 'pending' in answer

export function filterProviderSignInMethods<Method extends { readonly id: string }>(
  provider: string,
  methods: readonly Method[],
): Method[] {
  // The other ways in need a browser on the agent's own computer.
  if (provider === 'openai') return methods.filter(({ id }) => id === 'openai/openai-device-code')
  return methods.filter(({ id }) => id.startsWith(`${provider}/`))
}

const cacheLimit = 50
const lastSettings = new Map<string, ProviderSettings>()

const scopeKey = ({ userId, organizationId, agentId }: AgentScope) => JSON.stringify([userId, organizationId, agentId])

/** The settings that were last read for the agent, so that a screen can show them while it reads anew. */
export function readCachedSubscriptions<Settings extends ProviderSettings>(scope: AgentScope | null): Settings | null {
  return scope ? ((lastSettings.get(scopeKey(scope)) as Settings | undefined) ?? null) : null
}

/** Without settings, the agent is forgotten. */
export function rememberSubscriptions(scope: AgentScope | null, settings: ProviderSettings | null): void {
  if (!scope) return
  const key = scopeKey(scope)
  lastSettings.delete(key)
  if (!settings) return
  lastSettings.set(key, settings)
  if (lastSettings.size > cacheLimit) lastSettings.delete(lastSettings.keys().next().value!)
}

/** While an update is pending, an agent that is still starting is no failure. */
export function subscriptionLoadFailure(waiting: boolean, error: unknown): { retry: boolean; error: string | null } {
  if (waiting && serviceUnavailableCode(error) === 'gateway_starting') return { retry: true, error: null }
  return { retry: false, error: errorText(error, 'Could not load subscriptions.') }
}

/** The action that later reads must show: the service may have chosen the profile itself. */
export function expectedSubscriptionAction<Action extends { readonly action_name: string }>(
  action: Action,
  answer: object,
): Action {
  if (action.action_name !== 'select' || !isPending(answer) || !answer.profile_id) return action
  return { ...action, profile_id: answer.profile_id }
}
