import { useEffect, useRef } from 'react'
import type { ApiClient } from '#ui/state/api/api-client.ts'
import type { AppConnection } from '#ui/state/api/records.ts'
import { useWorkspace } from '#ui/state/workspace-context.ts'

const syncDelay = 4000

export interface AccountSync {
  organizationId: string
  connections: () => readonly AppConnection[]
  /** Reads the lists again, after an account has changed. */
  refresh: () => Promise<unknown>
}

/** Asks how each open sign-in went. True when one has ended. */
async function syncAccounts(
  api: Pick<ApiClient, 'store' | 'personal'>,
  { organizationId, connections }: AccountSync,
  signal: AbortSignal,
): Promise<boolean> {
  let hasChanged = false
  for (const { id, ownership } of connections().filter(({ can_sync: canSync }) => canSync)) {
    const client = ownership === 'personal' ? api.personal : api.store
    const connection = await client.sync({ organizationId, connectionId: id, signal }).catch(() => null)
    if (signal.aborted) return false
    if (connection && connection.status !== 'pending') hasChanged = true
  }
  return hasChanged
}

/**
 * Follows sign-ins that people finish in their browser: every few seconds, also while the window is hidden behind that
 * browser, and at once when they come back.
 */
export function useAccountSync(options: AccountSync): void {
  const { api } = useWorkspace()
  const latest = useRef(options)
  useEffect(() => {
    latest.current = options
  })
  useEffect(() => {
    const end = new AbortController()
    let isRunning = false
    const sync = async () => {
      if (isRunning) return
      isRunning = true
      try {
        if (await syncAccounts(api, latest.current, end.signal)) await latest.current.refresh()
      } catch {
        // The lists are read again by themselves.
      } finally {
        isRunning = false
      }
    }
    const timer = setInterval(() => void sync(), syncDelay)
    addEventListener('focus', () => void sync(), { signal: end.signal })
    return () => {
      end.abort()
      clearInterval(timer)
    }
  }, [api])
}
