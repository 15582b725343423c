import { useEffect, useRef, useState, useSyncExternalStore } from 'react'
import { errorText } from '#shared/api-error.ts'
import { type LocalConversationRecord, readLocalConversation } from '#shared/local-agents/records.ts'
import type { ApiClient } from '#ui/state/api/api-client.ts'
import type { WorkspaceCache } from '#ui/state/cache/types.ts'
import type { HostedCodexClient } from '#ui/state/local-agents/hosted-codex.ts'
import { createThreadAdoption, type ThreadAdoption } from '#ui/state/local-agents/thread-adoption.ts'

export interface RelayPlace {
  readonly api: ApiClient
  readonly data: WorkspaceCache
  readonly organizationId: string
  readonly orletId: string
  readonly client: HostedCodexClient
}

const none = { receipt: null, error: null, busy: false, pending: false, canDismiss: false }
const noStore = { subscribe: () => () => undefined, getSnapshot: () => none }

/** The request that has the agent take over a conversation. Null until the saved one, if there is one, is known. */
export function useThreadAdoption(
  { api, data, organizationId, orletId, client }: RelayPlace,
  thread: LocalConversationRecord,
  onLink: (thread: LocalConversationRecord) => void,
) {
  const { id: threadId } = thread
  const latest = useRef({ thread, onLink })
  useEffect(() => {
    latest.current = { thread, onLink }
  })
  const [adoption, setAdoption] = useState<ThreadAdoption | null>(null)
  const [error, setError] = useState<string | null>(null)

  useEffect(() => {
    let opened: ThreadAdoption | null = null
    let isCurrent = true
    async function link(sourceId: string): Promise<void> {
      const { nativeId } = latest.current.thread
      if (!nativeId) throw new Error('The native conversation has changed')
      const linked = await client.ask('link', { threadId, nativeId, sourceId }, readLocalConversation)
      if (isCurrent) latest.current.onLink(linked)
    }
    data.readDrafts().then(
      () => {
        if (!isCurrent) return
        const draft = data.localThreadDraft(orletId, threadId)
        opened = createThreadAdoption({
          api: api.localThreadAdoption({ organizationId, agentId: orletId }),
          draft,
          link,
        })
        setAdoption(opened)
      },
      (failure: unknown) => isCurrent && setError(errorText(failure, 'Could not connect Relay.')),
    )
    return () => {
      isCurrent = false
      opened?.stop()
    }
  }, [api, data, organizationId, orletId, client, threadId])

  const { subscribe, getSnapshot } = adoption ?? noStore
  const state = useSyncExternalStore(subscribe, getSnapshot)
  return { adoption, state, error }
}
