import { createContext, use, useState } from 'react'
import { type FieldErrors, TavApiError } from '#shared/api-error.ts'
import { useAction } from '#ui/base/common/use-action.ts'
import { usePanelHost } from '../../panel/panel-host.ts'

/** Shows what the service said about a change that worked; null takes back what was shown. */
export type Notify = (message: string | null) => void

const NotifyContext = createContext<Notify>(() => undefined)

export const NotifyProvider = NotifyContext.Provider

const noErrors: FieldErrors = {}

/** One change of the Slack set-up at a time, after which the set-up is read again. */
export function useSlackChange(failure: string) {
  const { data, agent } = usePanelHost()
  const { integrations } = data.inspector(agent.id)
  const notify = use(NotifyContext)
  const { pending, error, clearError, run } = useAction()
  const [fieldErrors, setFieldErrors] = useState(noErrors)
  const refresh = () => integrations.utils.refetch({ throwOnError: true })
  return {
    pending,
    /** Stays until the next change. */
    error,
    fieldErrors,
    clearErrors() {
      clearError()
      setFieldErrors(noErrors)
    },
    refresh,
    /** True after a success. `change` gives what the person should read, and `saved` runs before the set-up is read. */
    run: (change: () => Promise<string | undefined>, saved?: () => void): Promise<boolean> =>
      run(async (signal) => {
        setFieldErrors(noErrors)
        try {
          const message = await change()
          if (!signal.aborted) {
            saved?.()
            if (message) notify(message)
          }
          await refresh()
        } catch (thrown) {
          // It may have counted without an answer.
          void integrations.utils.refetch()
          if (!signal.aborted) notify(null)
          setFieldErrors((thrown instanceof TavApiError && thrown.errors) || noErrors)
          throw thrown
        }
      }, failure),
  }
}
