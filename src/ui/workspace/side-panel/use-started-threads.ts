import { useEffect } from 'react'
import { threadRequest } from '#ui/agent/threads/thread-requests.ts'
import { useShell, useWorkspace } from '#ui/state/workspace-context.ts'
import type { ConversationClient } from '#ui/state/conversation/types.ts'
import { paneElementIds } from '../chrome/pane-limits.ts'
import { useSidePanel } from './side-panel-context.ts'

/** The calls with which the agent has begun other conversations. */
function startsOf(client: ConversationClient): string[] {
  return client
    .getCanonicalMessages()
    .flatMap(({ id, parts }) =>
      (parts ?? []).flatMap((part) =>
        part.type === 'tool_activity' && part.label === 'Start conversation' && part.status === 'completed'
          ? [`${id}:${part.tool_call_id ?? part.id}`]
          : [],
      ),
    )
}

/** Somebody reads or writes there, and must not be taken elsewhere. */
function isPanelInUse(): boolean {
  const panel = document.getElementById(paneElementIds.inspector)
  return Boolean(panel?.contains(document.activeElement) || panel?.querySelector('[data-shown-document]'))
}

/** Shows each thread that the agent starts in the open conversation, in the open panel. */
export function useStartedThreads(agentId: string | undefined): void {
  const { workspace } = useWorkspace()
  const panel = useSidePanel()
  const client = useShell(() => workspace.conversationClient())
  useEffect(() => {
    if (!client || agentId === undefined) return
    const seen = new Set(startsOf(client))
    return client.subscribeCheckpoints(() => {
      const started = startsOf(client).filter((id) => !seen.has(id))
      for (const id of started) seen.add(id)
      if (started.length === 0 || isPanelInUse()) return
      threadRequest.set({ agentId, show: 'newest' })
      panel.showView('threads', agentId)
    })
  }, [client, agentId, panel])
}
