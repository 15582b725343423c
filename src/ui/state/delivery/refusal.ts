import { apiErrorCode, BrannekDeliveryStopped, isConflict, isRefusal, TavApiError } from '#shared/api-error.ts'
import type { PlanRejection } from './types.ts'

const planCodes = ['personal_plan_unavailable', 'subscription_disconnected']

/** These depend on the moment, or come from a proxy on the way: the same request may succeed later. */
const passingStatuses = [401, 403, 404, 407, 408, 409, 425, 429]

/** Set when the agent could not answer because of a personal plan. */
export function planRejectionOf(error: unknown): PlanRejection | null {
  return isConflict(error) && planCodes.includes(apiErrorCode(error) ?? '') ? (error.body as PlanRejection) : null
}

/** The request is refused for what it is: it would be refused the same way every time. */
export function isFinalRefusal(error: unknown): boolean {
  if (!(error instanceof TavApiError) || passingStatuses.includes(error.status)) return false
  return error.status >= 400 && error.status < 500
}

/**
 * Whether the answer to a send proves that the input was not taken, also after earlier attempts: one that was taken is
 * confirmed under its key, whatever has changed since.
 */
export function isSendRefused(error: unknown): boolean {
  return isFinalRefusal(error) || planRejectionOf(error) !== null
}

/**
 * Whether a failed delivery proves that the service did not take the input. Any refusal of a first attempt does. After
 * an earlier attempt, one that depends on the moment says nothing about that attempt.
 */
export function isInputRefused(error: unknown, { retry }: { readonly retry: boolean }): boolean {
  if (error instanceof BrannekDeliveryStopped || isSendRefused(error)) return true
  if (isConflict(error) && apiErrorCode(error) === 'control_delivery_unknown') return true
  return !retry && isRefusal(error)
}
