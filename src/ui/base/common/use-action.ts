import { useEffect, useRef, useState } from 'react'
import { errorText } from '#shared/api-error.ts'

export interface Action {
  readonly pending: boolean
  readonly error: string | null
  clearError(): void
  /** Does nothing while another one runs. True after a success. Without a `failure` the view has its own words for one. */
  run(action: (signal: AbortSignal) => Promise<unknown>, failure?: string): Promise<boolean>
  /** Ends what runs. Nothing of it shows any more. */
  stop(): void
}

/** What a view does for the person, one thing at a time. Once the view is closed, nothing of it shows any more. */
export function useAction(): Action {
  const [state, setState] = useState<{ readonly pending: boolean; readonly error: string | null }>({
    pending: false,
    error: null,
  })
  const running = useRef<AbortController | null>(null)
  useEffect(
    () => () => {
      running.current?.abort()
      running.current = null
    },
    [],
  )
  return {
    ...state,
    clearError: () => setState((current) => ({ ...current, error: null })),
    async run(action, failure = '') {
      if (running.current) return false
      const { signal } = (running.current = new AbortController())
      setState({ pending: true, error: null })
      let error: string | null = null
      try {
        await action(signal)
      } catch (thrown) {
        error = errorText(thrown, failure)
      }
      if (signal.aborted) return false
      running.current = null
      setState({ pending: false, error })
      return error === null
    },
    stop() {
      running.current?.abort()
      running.current = null
      setState({ pending: false, error: null })
    },
  }
}
