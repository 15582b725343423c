import { useEffect, useState } from 'react'
import { type LocalRuntimeKind, type LocalRuntimeStatus, readLocalRuntimeStatus } from '#shared/local-agents/records.ts'
import { ask, type LocalAgentClient } from '#ui/state/local-agents/client.ts'

const unavailable: LocalRuntimeStatus = { status: 'unavailable', models: [] }

/** Whether a runtime can be used on this computer. Null until that is known. Its host makes it anew for another runtime. */
export function useRuntimeStatus(client: LocalAgentClient, runtime: LocalRuntimeKind, codexAppServer?: 'running') {
  const [attempt, setAttempt] = useState(0)
  const [status, setStatus] = useState<LocalRuntimeStatus | null>(null)
  useEffect(() => {
    let isClosed = false
    ask(client, 'status', { runtime, codexAppServer }, readLocalRuntimeStatus).then(
      (answer) => !isClosed && setStatus(answer),
      () => !isClosed && setStatus(unavailable),
    )
    return () => {
      isClosed = true
    }
  }, [client, runtime, codexAppServer, attempt])
  return {
    status,
    retry() {
      setStatus(null)
      setAttempt(attempt + 1)
    },
  }
}
