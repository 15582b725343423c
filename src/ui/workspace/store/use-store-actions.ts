import { useCallback, useEffect, useRef, useState } from 'react'

export interface StoreActions {
  /** What the running action is about; null while none runs. */
  readonly pending: string | null
  readonly failure: { readonly key: string; readonly error: unknown } | null
  clearFailure(): void
  /** One at a time in the whole Store: does nothing while another one runs. */
  run(key: string, action: () => Promise<unknown>): void
}

export function useStoreActions(): StoreActions {
  const [pending, setPending] = useState<string | null>(null)
  const [failure, setFailure] = useState<StoreActions['failure']>(null)
  const store = useRef({ isOpen: true, isRunning: false })
  useEffect(() => {
    const current = store.current
    current.isOpen = true
    return () => {
      current.isOpen = false
    }
  }, [])

  const clearFailure = useCallback(() => setFailure(null), [])

  async function perform(key: string, action: () => Promise<unknown>): Promise<void> {
    const current = store.current
    if (current.isRunning) return
    current.isRunning = true
    setPending(key)
    setFailure(null)
    try {
      await action()
    } catch (error) {
      if (current.isOpen) setFailure({ key, error })
    } finally {
      current.isRunning = false
      if (current.isOpen) setPending(null)
    }
  }

  return {
    pending,
    failure,
    clearFailure,
    run: (key, action) => void perform(key, action),
  }
}
