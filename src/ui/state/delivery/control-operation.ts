import { errorText } from '#shared/api-error.ts'
import type { JsonObject } from '#shared/checks.ts'
import type { DeviceControlOperation } from '../api/records.ts'

export interface LocalThreadResult {
  readonly ok: boolean
  readonly action?: string
  readonly data?: JsonObject | null
  readonly error?: string | null
}

/** Work for a coding thread on somebody's computer, which that computer carries out in its own time. */
export interface ControlOperation extends DeviceControlOperation {
  readonly action?: string
  readonly provider?: string
  /** Why it has not reached the computer. */
  readonly delivery?: { readonly message: string } | null
  readonly end?: {
    readonly status: string
    readonly can_dismiss?: boolean
    readonly operation_id?: string
  } | null
  readonly result?: LocalThreadResult | null
  readonly result_expired?: boolean | null
}

const endActions: readonly unknown[] = ['threads.end', 'claude.threads.end']
const releaseActions: readonly unknown[] = ['threads.release', 'claude.threads.release']
const releasedStatuses: readonly unknown[] = ['closed', 'notLoaded', 'notSubscribed', 'unsubscribed']

export const isControlOperationId = (id: unknown): id is string =>
  typeof id === 'string' && /^device_control_operation_[A-Za-z0-9_-]{1,160}$/.test(id)

export function canDismissControlOperation({ end }: ControlOperation): boolean {
  return end?.can_dismiss === true
}

export function isThreadEnded({ id, state, action, end }: ControlOperation): boolean {
  return state === 'completed' && endActions.includes(action) && end?.operation_id === id && end.status === 'ended'
}

export function isThreadReleased({ state, action, result, result_expired: isExpired }: ControlOperation): boolean {
  return (
    state === 'completed' &&
    !isExpired &&
    releaseActions.includes(action) &&
    result?.ok === true &&
    result.action === action &&
    releasedStatuses.includes(result.data?.status)
  )
}

export function localControlErrorText(error: unknown): string {
  return errorText(error, 'Local agent control is unavailable. Try again.')
}
