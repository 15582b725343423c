import { createContext, use, useEffect, useRef, useState } from 'react'
import { errorText, type FieldErrors, TavApiError } from '#shared/api-error.ts'
import { usePanelHost } from '../../panel/panel-host.ts'

/** Shows what the service said about a change that worked; null takes back what was shown. */
export type Notify = (message: string | null) => void

const NotifyContext = createContext<Notify>(() => undefined)

export const NotifyProvider = NotifyContext.Provider

interface ChangeState {
  readonly pending: boolean
  /** Stays until the next change. */
  readonly error: string | null
  readonly fieldErrors: FieldErrors
}

const noErrors: FieldErrors = {}
const idle: ChangeState = { pending: false, error: null, fieldErrors: noErrors }

/** One change of the Slack set-up at a time, after which the set-up is read again. */
export function useSlackChange(failure: string) {
  const { data, agent } = usePanelHost()
  const { integrations } = data.inspector(agent.id)
  const notify = use(NotifyContext)
  const [state, setState] = useState(idle)
  const view = useRef({ isOpen: true, isRunning: false })
  useEffect(() => {
    const current = view.current
    current.isOpen = true
    return () => {
      current.isOpen = false
    }
  }, [])
  return {
    ...state,
    clearErrors: () => setState((current) => ({ ...current, error: null, fieldErrors: noErrors })),
    refresh: () => integrations.utils.refetch({ throwOnError: true }),
    /** True after a success. `change` gives what the person should read, and `saved` runs before the set-up is read. */
    async run(change: () => Promise<string | undefined>, saved?: () => void): Promise<boolean> {
      const current = view.current
      if (current.isRunning) return false
      current.isRunning = true
      setState({ ...idle, pending: true })
      let next = idle
      try {
        const message = await change()
        if (current.isOpen) {
          saved?.()
          if (message) notify(message)
        }
        await integrations.utils.refetch({ throwOnError: true })
      } catch (error) {
        const fieldErrors = (error instanceof TavApiError && error.errors) || noErrors
        next = { pending: false, error: errorText(error, failure), fieldErrors }
        if (current.isOpen) notify(null)
      }
      current.isRunning = false
      if (current.isOpen) setState(next)
      return next.error === null
    },
  }
}
