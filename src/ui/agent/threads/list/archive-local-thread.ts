import { pause } from '#shared/clock.ts'
import type { ApiClient } from '#ui/state/api/api-client.ts'
import type { ControlOperation } from '#ui/state/delivery/control-operation.ts'

type LocalThreadApi = Pick<ReturnType<ApiClient['localThread']>, 'create' | 'read'>

export function describeOperationFailure({ state, result }: ControlOperation, isArchive: boolean): string {
  if (result && !result.ok) {
    if ((result as { code?: unknown }).code === 'active_turn')
      return isArchive ? 'It is still working. Stop it first.' : 'It is still working. Try again when it stops.'
    if (result.error) return result.error
  }
  return state === 'expired'
    ? 'The computer is offline. Try again when it is back.'
    : 'The computer did not confirm this. Refresh before trying again.'
}

/** Settles when the computer has done it, and fails with a sentence for the person. */
export async function archiveLocalThread(
  api: LocalThreadApi,
  isArchive: boolean,
  signal: AbortSignal,
  { intervalMs = 750, timeoutMs = 45_000 } = {},
): Promise<void> {
  const action = isArchive ? 'threads.archive' : 'threads.unarchive'
  let operation: ControlOperation = await api.create({
    body: { key: crypto.randomUUID(), action, arguments: {} },
    signal,
  })
  const deadline = Date.now() + timeoutMs
  while (operation.state === 'queued' || operation.state === 'claimed') {
    if (Date.now() >= deadline) throw new Error('The computer has not confirmed this yet. Refresh in a moment.')
    await pause(intervalMs, signal)
    operation = await api.read({ operationId: operation.id, signal })
  }
  if (operation.state !== 'completed' || !operation.result?.ok)
    throw new Error(describeOperationFailure(operation, isArchive))
}
