import { useEffect, useState, useSyncExternalStore } from 'react'
import { errorText } from '#shared/api-error.ts'
import { type LocalRoutine, readLocalRoutine } from '#shared/local-agents/records.ts'
import { listOf } from '#shared/readers.ts'
import { pollWhileVisible } from '#ui/base/common/poll-while-visible.ts'
import { ask, type LocalAgentClient } from '#ui/state/local-agents/client.ts'
import { createReading } from '../reading.ts'

const refreshMs = 5_000

interface RoutinesState {
  /** Null until the first answer. */
  readonly routines: readonly LocalRoutine[] | null
  readonly error: string | null
}

function createRoutinesReading(client: LocalAgentClient, threadId: string) {
  const reading = createReading<RoutinesState>({ routines: null, error: null })
  return {
    ...reading,
    async read(): Promise<void> {
      const show = reading.begin()
      try {
        show({ routines: await ask(client, 'routines', { threadId }, listOf(readLocalRoutine)), error: null })
      } catch (failure) {
        show({ error: errorText(failure, 'The routines could not be read.') })
      }
    },
  }
}

/** The routines of one conversation, which run and change while somebody looks. */
export function useLocalRoutines(client: LocalAgentClient, threadId: string) {
  const [reading] = useState(() => createRoutinesReading(client, threadId))
  const state = useSyncExternalStore(reading.subscribe, reading.getSnapshot)
  useEffect(() => {
    const end = pollWhileVisible(reading.read, refreshMs)
    return () => {
      end()
      reading.close()
    }
  }, [reading])
  return { ...state, read: reading.read }
}
