import { useCallback, useState } from 'react'
import { useAction } from '#ui/base/common/use-action.ts'

export interface StoreActions {
  /** What the running action is about; null while none runs. */
  readonly pending: string | null
  readonly failure: { readonly key: string; readonly error: unknown } | null
  clearFailure(): void
  /** One at a time in the whole Store: does nothing while another one runs. */
  run(key: string, action: () => Promise<unknown>): void
}

export function useStoreActions(): StoreActions {
  const { pending, run } = useAction()
  const [runningKey, setRunningKey] = useState<string | null>(null)
  const [failure, setFailure] = useState<StoreActions['failure']>(null)
  const clearFailure = useCallback(() => setFailure(null), [])
  return {
    pending: pending ? runningKey : null,
    failure,
    clearFailure,
    run: (key, action) =>
      void run(async (signal) => {
        setRunningKey(key)
        clearFailure()
        await action().catch((error: unknown) => signal.aborted || setFailure({ key, error }))
      }),
  }
}
