import { isApiStatus, serviceUnavailableCode } from '#shared/api-error.ts'
import type { ControllerState } from './state.ts'

/** What the outcome of a read says about the open conversation. */

export const accessLost = 'Agent access is no longer available.'

/** 410 is no such answer: it concerns single records. */
export function isAccessRefused(error: unknown): boolean {
  return isApiStatus(error, 401) || isApiStatus(error, 403) || isApiStatus(error, 404)
}

export function refreshSucceeded(state: ControllerState): void {
  if (state.conversation) state.conversation.failedRefreshes = 0
  const { stale, starting } = state.getSnapshot()
  if (stale || starting) state.publish({ stale: false, starting: false })
}

/** The service answers, although the agent's computer does not yet. */
export function serviceAnswered(state: ControllerState): void {
  if (state.conversation) state.conversation.failedRefreshes = 0
  if (state.getSnapshot().stale) state.publish({ stale: false })
}

export function refreshFailed(state: ControllerState): void {
  if (!state.conversation) return
  state.conversation.failedRefreshes++
  if (state.conversation.failedRefreshes >= 2 && !state.getSnapshot().stale) state.publish({ stale: true })
}

/** The agent's computer starts, and there is no message to be seen meanwhile, not even one that waits to be sent. */
export function isStarting(state: ControllerState, error: unknown): boolean {
  const messages = state.conversation?.client.getSnapshot().messages ?? []
  return serviceUnavailableCode(error) === 'gateway_starting' && messages.length === 0
}

export function isDraining(error: unknown): boolean {
  return serviceUnavailableCode(error) === 'deploy_draining'
}
