import { apiErrorCode, BrannekDeliveryStopped, isApiStatus, isConflict } from '#shared/api-error.ts'
import type { PlanRejection } from './types.ts'

const planCodes = ['personal_plan_unavailable', 'subscription_disconnected']

/** Set when the agent could not answer because of a personal plan. */
export function planRejectionOf(error: unknown): PlanRejection | null {
  return isConflict(error) && planCodes.includes(apiErrorCode(error) ?? '') ? (error.body as PlanRejection) : null
}

/**
 * Whether a failed send proves that the service did not take the input. After an earlier attempt, a refusal that
 * depends on the moment says nothing about that attempt.
 */
export function isInputRefused(error: unknown, { retry }: { readonly retry: boolean }): boolean {
  if (error instanceof BrannekDeliveryStopped || isApiStatus(error, 422)) return true
  const code = apiErrorCode(error)
  if (isConflict(error) && code === 'control_delivery_unknown') return true
  return !retry && (planRejectionOf(error) !== null || (isApiStatus(error, 429) && code === 'delivery_queue_full'))
}
