import { useEffect, useRef, useState } from 'react'
import { errorText } from '#shared/api-error.ts'
import type { SharingCall } from '#ui/state/api/clients/agents.ts'
import { refreshAgent } from '../../panel/refresh-agent.ts'
import { usePanelAgent } from '../../panel/use-panel-agent.ts'

export interface SharingChange {
  /** `uncertain`: nobody knows who can use the agent until it is read again. */
  readonly status: 'idle' | 'saving' | 'refreshing' | 'uncertain'
  readonly error: string | null
  /** True after a success. */
  share(
    visibility: SharingCall['visibility'],
    options?: Pick<SharingCall, 'keepConnections' | 'teamRole'>,
  ): Promise<boolean>
  refresh(): Promise<void>
}

const idle = { status: 'idle', error: null } as const

/** Changes who can use the agent, one change at a time. */
export function useSharingChange(): SharingChange {
  const { api, data, call, agent } = usePanelAgent()
  const [state, setState] = useState<Pick<SharingChange, 'status' | 'error'>>(idle)
  const isBusy = useRef(false)
  const isOpen = useRef(true)
  useEffect(() => {
    isOpen.current = true
    return () => void (isOpen.current = false)
  }, [])
  const show = (next: typeof state) => isOpen.current && setState(next)

  return {
    ...state,

    async share(visibility, options) {
      const { sharing_version: expectedVersion } = agent
      if (isBusy.current || state.status !== 'idle' || expectedVersion === undefined) return false
      isBusy.current = true
      show({ status: 'saving', error: null })
      try {
        await api.agents.share({ ...call, expectedVersion, visibility, ...options })
        await refreshAgent(data, agent.id)
        show(idle)
        return true
      } catch (error) {
        const reason = errorText(error, 'Sharing could not be confirmed.')
        show({ status: 'uncertain', error: `${reason} Refresh before making another change.` })
        return false
      } finally {
        isBusy.current = false
      }
    },

    async refresh() {
      if (isBusy.current) return
      isBusy.current = true
      show({ status: 'refreshing', error: null })
      try {
        await refreshAgent(data, agent.id)
        show(idle)
      } catch {
        show({ status: 'uncertain', error: 'Sharing could not be refreshed. Try again.' })
      }
      isBusy.current = false
    },
  }
}
