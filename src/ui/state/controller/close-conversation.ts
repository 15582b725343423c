import type { ControllerState } from './state.ts'
import type { WorkspaceSnapshot } from './types.ts'

/** Ends everything that belongs to the open conversation. The result is for the next `publish`. */
export function closeConversation(state: ControllerState): Partial<WorkspaceSnapshot> {
  state.planAction?.abort()
  state.planAction = null
  state.stopFallback?.()
  state.stopFallback = null
  state.conversation?.close()
  state.conversation = null
  state.held = null
  state.deliveringKey = null
  state.accepted = null
  return {
    conversation: null,
    usage: null,
    stale: false,
    starting: false,
    pending: false,
    loadingOlder: false,
    olderError: null,
  }
}
