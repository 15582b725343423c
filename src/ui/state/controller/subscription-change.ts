import { serviceUnavailableCode } from '#shared/api-error.ts'
import { pause } from '#shared/clock.ts'
import type { ApiClient } from '../api/api-client.ts'
import type { PendingSubscriptionChange, SubscriptionAction, SubscriptionState } from '../api/records.ts'
import { expectedSubscriptionAction } from '#ui/base/common/subscription-helpers.ts'

const readBackMs = 2000

/** Whether an agent's subscription settings show what an action asked for. */
export function isSubscriptionActionApplied(action: SubscriptionAction, state: SubscriptionState): boolean {
  const isReady = state.selection_ready === true
  const { selection } = state
  switch (action.action_name) {
    case 'platform':
      return !state.available || (isReady && !selection)
    case 'reconnect':
      return state.available && isReady
    case 'select':
      return (
        state.available &&
        isReady &&
        selection?.provider === action.provider &&
        selection?.model === action.model &&
        (!action.profile_id || selection?.profile_id === action.profile_id) &&
        (!action.reasoning || selection?.reasoning === action.reasoning)
      )
    default:
      return true
  }
}

export function platformBillingAction({ available, version, sharing_version }: SubscriptionState): SubscriptionAction {
  return { action_name: 'platform', version: available ? version : String(sharing_version ?? version) }
}

export interface SubscriptionUpdate {
  readonly api: Pick<ApiClient['sidebar'], 'subscriptions' | 'updateSubscriptions'>
  readonly organizationId: string
  readonly agentId: string
  readonly input: SubscriptionAction
  readonly signal: AbortSignal
  readonly wait?: (signal: AbortSignal) => Promise<void>
}

/** Changes an agent's subscription, and settles when the settings show it. The signal ends only the waiting. */
export async function updateSubscriptionsAndWait(update: SubscriptionUpdate): Promise<SubscriptionState> {
  const { api, organizationId, agentId, input, signal } = update
  const wait = update.wait ?? ((until) => pause(readBackMs, until))
  const answer = await api.updateSubscriptions({ organizationId, agentId, body: input })
  signal.throwIfAborted()
  const isPending = (value: typeof answer): value is PendingSubscriptionChange => 'pending' in value
  if (!isPending(answer)) return answer
  const expected = expectedSubscriptionAction(input, answer)
  for (;;) {
    await wait(signal)
    try {
      const state = await api.subscriptions({ organizationId, agentId, signal })
      if (isSubscriptionActionApplied(expected, state)) return state
    } catch (error) {
      if (serviceUnavailableCode(error) !== 'gateway_starting') throw error
    }
  }
}
