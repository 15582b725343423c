import type { ControlOperation, LocalThreadResult } from './control-operation.ts'

/** A thread on somebody's computer could not be read. */
export class LocalThreadReadError extends Error {
  override readonly name = 'LocalThreadReadError'
}

const readActions = new Set<string | undefined>(['threads.read', 'claude.threads.read'])

function unfinishedText({ state, provider }: ControlOperation): string {
  const name = provider === 'claude' ? 'Claude' : 'Codex'
  if (state === 'queued' || state === 'claimed') {
    return 'Waiting for this computer. Keep qil control daemon running, then refresh.'
  }
  return state === 'uncertain'
    ? `${name} did not confirm this request. Inspect the thread before sending again.`
    : `This computer could not complete the request. Open ${name} and refresh.`
}

/** What a computer answered, or an error that says why there is no answer. */
export function readLocalThreadResult(operation: ControlOperation): LocalThreadResult {
  const { action, state, delivery, result, result_expired: isExpired } = operation
  if (isExpired) throw new Error('This cached result expired. Refresh the local thread to read it again.')
  if (result && !result.ok) {
    const text = result.error ?? ''
    throw readActions.has(action) ? new LocalThreadReadError(text) : new Error(text)
  }
  if ((state === 'queued' || state === 'expired') && delivery) throw new Error(delivery.message)
  if (state !== 'completed') throw new Error(unfinishedText(operation))
  if (!result) throw new Error('The computer did not return a result.')
  return result
}
