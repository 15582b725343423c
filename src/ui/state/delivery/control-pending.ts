import type { ControlOperation } from './control-operation.ts'

/** The computer has not answered yet, or is still clearing up. */
export function isControlOperationPending({ state, end }: ControlOperation): boolean {
  return state === 'queued' || state === 'claimed' || (state === 'completed' && end?.status === 'cleanup_pending')
}
