import { useEffect, useState, useSyncExternalStore } from 'react'
import { errorText } from '#shared/api-error.ts'
import { text } from '#shared/readers.ts'
import { pageBridge } from '#ui/base/common/page-bridge.ts'
import { useAction } from '#ui/base/common/use-action.ts'
import { ask, type LocalAgentClient, tell } from '#ui/state/local-agents/client.ts'
import { createReading } from '../reading.ts'

interface ComputerState {
  readonly state: string | null
  readonly readiness: string | null
  readonly readError: string | null
}

const failed = 'Computer control could not be checked.'

function createComputerReading(client: LocalAgentClient, threadId: string) {
  const reading = createReading<ComputerState>({ state: null, readiness: null, readError: null })
  return {
    ...reading,
    async read(): Promise<void> {
      const show = reading.begin()
      show({ readError: null, readiness: null })
      try {
        const state = await ask(client, 'openClawComputer', { threadId }, text)
        if (!show({ state }) || state !== 'enabled') return
        show({ readiness: await ask(client, 'openClawComputerReadiness', { threadId }, text) })
      } catch (error) {
        show({ readError: errorText(error, failed) })
      }
    },
  }
}

/** Whether a conversation may see and control this desktop. */
export function useComputerControl(client: LocalAgentClient, threadId: string) {
  const [reading] = useState(() => createComputerReading(client, threadId))
  const { readError, ...state } = useSyncExternalStore(reading.subscribe, reading.getSnapshot)
  const { pending, error, run } = useAction()
  useEffect(() => {
    void reading.read()
    return reading.close
  }, [reading])

  return {
    ...state,
    isChanging: pending,
    error: error ?? readError,
    read: reading.read,
    async set(enabled: boolean) {
      // What is being read tells of the time before.
      const show = reading.begin()
      const change = () => tell(client, 'setOpenClawComputer', { threadId, enabled })
      if (!(await run(change, 'Computer control could not be changed.'))) return
      show({ state: enabled ? 'enabled' : 'off' })
      await reading.read()
    },
    allow: (permission: 'accessibility' | 'screen-recording') =>
      run(async () => pageBridge.requestLocalComputerPermission?.(permission), failed),
  }
}

export type ComputerControl = ReturnType<typeof useComputerControl>
