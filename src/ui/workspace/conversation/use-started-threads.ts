import { useEffect } from 'react'
import { threadRequest } from '#ui/agent/threads/thread-requests.ts'
import { keepsPaneOpen } from '#ui/base/common/typed-text.ts'
import { useShell, useWorkspace } from '#ui/state/workspace-context.ts'
import { paneElementIds } from '../chrome/pane-limits.ts'
import { useSidePanel } from '../side-panel/side-panel-context.ts'
import { followStartedThreads } from './started-threads.ts'

/** A dialog, a form or a menu, which would go together with the view that it was opened from. */
const openedPopup = ':is([role="dialog"], [role="alertdialog"], [role="menu"])[data-open]'

/** Somebody reads or writes there, and must not be taken elsewhere. */
function isPanelInUse(): boolean {
  const panel = document.getElementById(paneElementIds.inspector)
  if (!panel) return false
  if (document.querySelector(openedPopup)) return true
  const isRead = panel.contains(document.activeElement) || panel.querySelector('[data-shown-document]') !== null
  return isRead || keepsPaneOpen(panel, panel)
}

/** Shows each thread that the agent starts in the open conversation, in the open panel. */
export function useStartedThreads(agentId: string | undefined): void {
  const { workspace } = useWorkspace()
  const panel = useSidePanel()
  const client = useShell(() => workspace.conversationClient())
  useEffect(() => {
    if (!client || agentId === undefined) return
    return followStartedThreads(client, () => {
      if (isPanelInUse()) return
      threadRequest.set({ agentId, show: 'newest' })
      panel.showView('threads', agentId)
    })
  }, [client, agentId, panel])
}
